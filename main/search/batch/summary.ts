import { groupBy } from '../../../common/group-by'
import type { QuestionSearchTaskResult } from './tasks'

interface Course {
  interrupted: boolean
  isDiskFull: boolean
  skippedPlatforms: readonly string[]
  pauses: { count: number; totalMs: number }
  retryRounds: number
  rescued: number
}

/** Builds the Markdown summary of a batch for the agent. */
export function buildSummary(results: readonly QuestionSearchTaskResult[], course: Course): string {
  const { interrupted, isDiskFull, skippedPlatforms, pauses, retryRounds, rescued } = course
  const failures = results.filter(({ success }) => !success)
  const lines = [
    '## 平台问答批量搜索完成',
    `- 总计: ${results.length}`,
    `- 成功: ${results.length - failures.length}`,
    `- 失败: ${failures.length}`,
    isDiskFull && '- 提前结束: 磁盘空间不足，回答无法保存。清理磁盘之前不要重试',
    interrupted && '- 中断: 因超时/中止提前结束，failedTasks 中的未执行组合可直接重跑',
    skippedPlatforms.length > 0 &&
      `- 跳过(未登录): ${skippedPlatforms.length} [${skippedPlatforms.join(', ')}]`,
    pauses.count > 0 && `- 限流避让: ${pauses.count} 次，共约 ${Math.round(pauses.totalMs / 1000)}s`,
    retryRounds > 0 && `- 自动重试: ${retryRounds} 轮，${rescued} 个任务重试成功`,
    ...(failures.length ? ['', '### 失败详情', ...describeFailures(failures)] : []),
  ]
  return lines.filter(line => line !== false).join('\n')
}

function* describeFailures(failures: readonly QuestionSearchTaskResult[]) {
  for (const [name, ofPlatform] of groupBy(failures, ({ platformName }) => platformName)) {
    yield `**${name}**: ${ofPlatform.length} 个问题失败`
    for (const { questionContent, error } of ofPlatform) yield `  - "${questionContent}": ${error}`
  }
}
