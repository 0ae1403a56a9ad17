// These are placeholder letter tiles. The platforms' own logos can replace them under the same file names.
import { AI_PLATFORMS, type AiPlatformCode } from '../../../common/ai-platforms'
import { getPlatformName } from '../../../common/platform-names'
import { PRACTICE_PLATFORM } from '../../../common/practice'
import deepseekIcon from './deepseek.png'
import doubaoIcon from './doubao.png'
import kimiIcon from './kimi.png'
import practiceIcon from './practice.png'
import qwenIcon from './qwen.png'
import wenxinIcon from './wenxin.png'
import yuanbaoIcon from './yuanbao.png'

export const platformIcons: Record<AiPlatformCode, string> = {
  deepseek: deepseekIcon,
  doubao: doubaoIcon,
  kimi: kimiIcon,
  qwen: qwenIcon,
  wenxin: wenxinIcon,
  yuanbao: yuanbaoIcon,
}

const key = (name: string) => name.toLowerCase().replace(/\s/g, '')

const iconsByName = new Map([
  ...AI_PLATFORMS.flatMap(({ code, name, otherNames }) =>
    [code, name, ...otherNames].map((name): [string, string] => [key(name), platformIcons[code]]),
  ),
  [PRACTICE_PLATFORM, practiceIcon],
  [getPlatformName(PRACTICE_PLATFORM), practiceIcon],
])

/** Returns the icon for a platform's code or display name, ignoring letter case and white space. */
export const getPlatformIconSrc = (name: string | null | undefined) => iconsByName.get(key(name ?? ''))
