// These are placeholder letter tiles. The platforms' own logos can replace them under the same file names.
import deepseekIcon from './deepseek.png'
import doubaoIcon from './doubao.png'
import kimiIcon from './kimi.png'
import practiceIcon from './practice.png'
import qwenIcon from './qwen.png'
import yiyanIcon from './yiyan.png'
import yuanbaoIcon from './yuanbao.png'

export { deepseekIcon, doubaoIcon, kimiIcon, qwenIcon, yiyanIcon, yuanbaoIcon }

const PLATFORM_ICON_MAP = new Map(
  (
    [
      [deepseekIcon, 'deepseek', '深度求索'],
      [doubaoIcon, 'doubao', '豆包'],
      [kimiIcon, 'kimi', '月之暗面'],
      [qwenIcon, 'qwen', '通义千问'],
      [yiyanIcon, 'yiyan', 'wenxin', '文心一言'],
      [yuanbaoIcon, 'yuanbao', '腾讯元宝'],
      [practiceIcon, 'practice', '练习平台'],
    ] as const
  ).flatMap(([icon, ...names]) => names.map((name): [string, string] => [name, icon])),
)

/** Returns the icon for a platform's code or display name, ignoring letter case and white space. */
export const getPlatformIconSrc = (name: string | null | undefined) =>
  PLATFORM_ICON_MAP.get((name ?? '').toLowerCase().replace(/\s/g, ''))
