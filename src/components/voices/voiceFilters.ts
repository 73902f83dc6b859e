import {
  genderLabel,
  identityTagLabel,
  voiceLanguageLabel,
  type LabelContext,
} from '@/services/speech/voiceLabels'
import type { FilterValue, VoiceFilters, VoiceStore } from '@/services/speech/VoiceStore'
import { toggled } from '@/session/toggled'

export interface FilterCategory {
  /** The request field. */
  field: string
  title: string
  options: { value: FilterValue; name: string }[]
  chosen: FilterValue[]
}

/** What the system voices can be narrowed by, besides their scene. */
export function filterCategories(voices: VoiceStore, context: LabelContext): FilterCategory[] {
  const listed = (key: string, label: (value: string) => string) =>
    (voices.options[key] ?? []).map((option) => {
      const value = option.value ?? option.name
      return { value, name: label(String(value)) || option.name }
    })
  const category = (field: string, key: string, options: FilterCategory['options']) => ({
    field,
    title: context.t(`voiceLibrary.lib.filter.${key}`),
    options,
    chosen: voices.filters[field] ?? [],
  })
  const languages = listed('voiceLang', (code) => voiceLanguageLabel(context, code))
  const genders = [1, 2].map((value) => ({ value, name: genderLabel(context, value) }))
  const ages = listed('perceivedAge', (tag) => identityTagLabel(context, 'perceivedAge', tag))
  const textures = listed('texture', (tag) => identityTagLabel(context, 'texture', tag))
  return [
    ...(voices.lockedLang ? [] : [category('langList', 'lang', languages)]),
    category('genderList', 'gender', genders),
    category('perceivedAgeTagList', 'perceivedAge', ages),
    category('textureTagList', 'texture', textures),
  ]
}

export function selectedFilterChips(categories: FilterCategory[]) {
  return categories.flatMap(({ field, options, chosen }) =>
    chosen.map((value) => ({
      field,
      value,
      name: options.find((option) => option.value === value)?.name ?? String(value),
    })),
  )
}

export const hasFilters = (filters: VoiceFilters) => Object.values(filters).some((values) => values.length)

export function toggleFilterValue(filters: VoiceFilters, field: string, value: FilterValue): VoiceFilters {
  return { ...filters, [field]: toggled(filters[field] ?? [], value) }
}
