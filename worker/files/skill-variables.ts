import { getIndustryLabelsSnapshot } from '../../common/agent/llm-config'
import { AI_PLATFORMS, searchCodes } from '../../common/ai-platforms'

/** Returns what the skill files' "{{NAME}}" placeholders stand for. */
export const skillVariables = () => ({
  INDUSTRY_OPTIONS: getIndustryLabelsSnapshot().join('、'),
  /** The rows of a table: code, name, other names. */
  AI_PLATFORMS: AI_PLATFORMS.map(
    ({ code, name, otherNames }) => `| "${code}" | ${name} | ${otherNames.join('、')} |`,
  ).join('\n'),
  SEARCH_PLATFORMS: searchCodes('supported'),
  RETIRED_SEARCH_PLATFORMS: searchCodes('retired'),
})
