const SCALE = 3

/**
 * A view as a PNG, painted from where the browser has laid it out. It knows what a poster is made of: grounds of one
 * colour with round corners, whole pictures and text.
 */
export async function paintView(view: HTMLElement) {
  await Promise.all([document.fonts.ready, ...[...view.querySelectorAll('img')].map((img) => img.decode())])
  const { left, top, width, height } = view.getBoundingClientRect()
  const canvas = new OffscreenCanvas(Math.round(width * SCALE), Math.round(height * SCALE))
  const brush = canvas.getContext('2d')!
  // The album shows what is transparent as black, so the picture itself has square corners.
  brush.fillStyle = getComputedStyle(view).backgroundColor
  brush.fillRect(0, 0, canvas.width, canvas.height)
  brush.scale(SCALE, SCALE)
  brush.translate(-left, -top)
  paintElement(brush, view)
  return await canvas.convertToBlob({ type: 'image/png' })
}

type Brush = OffscreenCanvasRenderingContext2D

function paintElement(brush: Brush, element: Element) {
  const { x, y, width, height } = element.getBoundingClientRect()
  const style = getComputedStyle(element)
  brush.save()
  brush.beginPath()
  brush.roundRect(x, y, width, height, Number.parseFloat(style.borderTopLeftRadius))
  brush.fillStyle = style.backgroundColor
  brush.fill()
  if (element instanceof HTMLImageElement) {
    brush.clip()
    brush.imageSmoothingEnabled = style.imageRendering !== 'pixelated'
    brush.drawImage(element, x, y, width, height)
  }
  brush.restore()
  for (const child of element.childNodes) {
    if (child instanceof Element) paintElement(brush, child)
    else if (child instanceof Text) paintText(brush, child, style)
  }
}

/** Letter by letter, so that lines break where they do on the screen. */
function paintText(brush: Brush, text: Text, style: CSSStyleDeclaration) {
  brush.font = `${style.fontWeight} ${style.fontSize} ${style.fontFamily}`
  brush.fillStyle = style.color
  const range = document.createRange()
  for (const { 0: letter, index } of text.data.matchAll(/\S/gu)) {
    range.setStart(text, index)
    range.setEnd(text, index + letter.length)
    // WebKit also counts the end of the line before.
    const { x, y } = [...range.getClientRects()].at(-1)!
    brush.fillText(letter, x, y + brush.measureText(letter).fontBoundingBoxAscent)
  }
}
