import { STATIC_BASE_URL } from '@/platform/settings'

/** A finished picture with the prompt that made it. */
export interface GenerationDemo {
  key: string
  titleKey: string
  promptKey: string
  /** The picture's address. */
  image: string
  aspectRatio: string
}

const PICTURES = {
  product: 'ecommerce-image-set-4k.jpeg',
  character: 'character-restyle-4k.jpeg',
  portrait: 'cinematic-storyboard-4k.jpeg',
}

export const GENERATION_DEMOS: GenerationDemo[] = Object.entries(PICTURES).map(([key, file]) => ({
  key,
  titleKey: `imageGeneration.demoTitles.${key}`,
  promptKey: `imageGeneration.examples.${key}`,
  image: `${STATIC_BASE_URL}/image-generation/examples/v1/${file}`,
  aspectRatio: '16:9',
}))
