import { format } from 'date-fns/format'
import { sliceText } from '../../common/slice-text'

export interface ScheduledTask {
  name: string
  prompt: string
}

/**
 * Follows the brand context when a scheduled task has started the run. Without it, the prompt "每周一总结……" reads like
 * the wish to create that task, and nobody is there to answer a question.
 */
export const buildScheduledRunPrompt = ({ name }: ScheduledTask) => `【本次对话由定时任务「${name}」发起】
1. 时间已到，用户消息就是任务的内容，现在就做一次。其中的“每天”“每周一 8 点”只说明任务何时执行，不是要你创建定时任务。
2. 用户不在场，没有人能答复。技能要求先问用户的地方（例如文章的主题），由你选最合适的继续做，并在结果里说明选了什么。
${buildReportRules(name)}`

/** Follows the brand context when the user repeats a scheduled run, or writes after one that has not completed. */
export const buildRepeatedRunPrompt = ({
  name,
  prompt,
}: ScheduledTask) => `【本次对话由定时任务「${name}」发起，用户可能要你重做或继续】
任务的内容：${prompt}
1. 用户重发任务的内容，或者要你继续时，现在就把任务做完。其中的“每天”“每周一 8 点”只说明任务何时执行，不是要你创建定时任务。用户说的是别的事时，照他说的做。
2. 和到时间自动执行时一样，一次做完。技能要求先问用户的地方（例如文章的主题），由你选最合适的继续做，并在结果里说明选了什么。
${buildReportRules(name)}`

function buildReportRules(taskName: string) {
  // The next run finds the report by this name.
  const report = `/knowledge/reports/${sliceText(taskName.replace(/[^\p{L}\p{N}]/gu, ''), 0, 30) || '定时任务'}`
  return `3. 任务会反复执行，用户想看的是变化：
   - 总结、简报、监测和诊断：动笔前用 glob 查找 ${report}_*.md，读最新的一份。上次没有的才算新消息，放在最前面；旧事只写进展；没有变化就用一句话说明。写完存为 ${report}_${format(new Date(), 'yyyy-MM-dd')}.md，供下一次对照；今天已有这份，就用 edit_file 更新它，不另存。
   - 文章：先看 /knowledge/content/ 里已有的，选一个还没写过的主题。
4. 发现新的风险或机会时，按技能 db-connector 同步到 opportunities，用户在左侧栏才看得到。先查询已有的，同一件事不重复记录。`
}
