import { getIndustryLabelsSnapshot } from '../../common/agent/llm-config'
import { AI_PLATFORMS, GIVEN_ANSWERS, type Platform, SEARCH_PLATFORMS } from '../../common/ai-platforms'
import { BRAND_FIGURES } from '../../common/brand-figures'

/** Returns what the skill files' "{{NAME}}" placeholders stand for. */
export const skillVariables = () => ({
  INDUSTRY_OPTIONS: getIndustryLabelsSnapshot().join('、'),
  /** The rows of a table: code, name, other names. */
  AI_PLATFORMS: AI_PLATFORMS.map(
    ({ code, name, otherNames }) => `| "${code}" | ${name} | ${otherNames.join('、')} |`,
  ).join('\n'),
  /** The rows of a table: name, how it is asked, what its answers have. */
  PLATFORM_ANSWERS: AI_PLATFORMS.map(
    ({ name, gives, note }: Platform) =>
      `| ${name} | 服务端接口 | ${[GIVEN_ANSWERS[gives], note ?? []].flat().join('。')} |`,
  ).join('\n'),
  BRAND_FIGURES: BRAND_FIGURES.map(({ field, name, meaning }) => `\`${field}\` ${name}（${meaning}）`).join(
    '，',
  ),
  /** The rows of a table: name, meaning. */
  BRAND_FIGURE_MEANINGS: BRAND_FIGURES.map(({ name, meaning }) => `| ${name} | ${meaning} |`).join('\n'),
  BRAND_RANKINGS: BRAND_FIGURES.map(
    figure => `\`${figure.ranking}\`${'of' in figure ? '' : '（其中的数值是次数）'}`,
  ).join('、'),
  SEARCH_PLATFORMS,
})
