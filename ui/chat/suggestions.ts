import { BookOpen, ChartColumn, FileText, Globe, Rocket, Search } from 'lucide-react'
import { text } from '../texts'

const t = text('workspace')

/** The quick commands of the greeting and of the composer's "/" list. */
export const CHAT_SUGGESTIONS = (
  [
    ['brandGeoDiagnosis', ChartColumn],
    ['generateGeoArticle', FileText],
    ['seoDiagnosis', Globe],
    ['platformQASearch', Search],
    ['optimizeKnowledgeBase', BookOpen],
    ['brandInitializationAnalysis', Rocket],
  ] as const
).map(([key, Icon]) => ({ key, Icon, label: t(key), prompt: t(`${key}Prompt`) }))

export function filterSuggestions(searchText: string) {
  const query = searchText.trim().toLowerCase()
  return CHAT_SUGGESTIONS.filter(({ key, label, prompt }) =>
    [label, prompt, key].some(field => field.toLowerCase().includes(query)),
  )
}
