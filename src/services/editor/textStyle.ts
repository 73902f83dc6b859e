/** How subtitles and overlays look. Sizes are pixels of the video. */
export interface TextStyle {
  fontFamily: string
  fontSize: number
  /** A factor of the font size. */
  lineHeight: number
  fontWeight: 'normal' | 'bold'
  fontStyle: 'normal' | 'italic'
  textDecoration: 'none' | 'underline'
  color: string
  textAlign: 'left' | 'center' | 'right' | 'inherit'
  /** "bottom" anchors the box at its bottom edge. */
  verticalAlign?: string
  /** 0.7 and 0.6 times the font size when absent. */
  paddingX?: number
  paddingY?: number
  /** `width` is 0 to 100. */
  stroke: { available: boolean; color: string; width: number }
  /** `borderRadius` and `opacity` are 0 to 100. */
  background: { available: boolean; color: string; borderRadius: number; opacity: number }
  shadow: { available: boolean; color: string; blur: number; offsetX: number; offsetY: number }
}
