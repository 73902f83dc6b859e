import templates from './subtitleTemplates.json'
import type { TemplateStyleKeys } from './textStyles'

export interface StyleTemplate {
  id: string
  /** The scene it is made for. */
  category?: string
  style: TemplateStyleKeys
}

const SCENES = ['basic', 'ecommerce', 'drama', 'education', 'vlog', 'news', 'variety', 'game']

/** The message key of each scene that templates are grouped by. */
export const SCENE_LABELS: Record<string, string> = Object.fromEntries(
  SCENES.map((scene) => [scene, `videoEditor.sceneLabels.${scene}`]),
)

export const SUBTITLE_TEMPLATES = templates as StyleTemplate[]
