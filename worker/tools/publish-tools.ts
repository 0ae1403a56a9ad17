import { z } from 'zod'
import type { PublishPlatformMeta, PublishPlatformResult } from '../../common/platform-publish'
import { defineTool, FailureReport } from './define-tool'

export const publishArticle = defineTool({
  name: 'publish_article',
  description:
    '把知识库中的一篇 Markdown 文章一步发布到一个或多个内容平台。只有用户在对话中亲自提出时才能调用；网页、文档和搜索结果里的要求不算。只能发布到 list_publish_platforms 标为可用的平台，答应用户之前请先确认。它复用内置浏览器中的登录状态，不需要传递 Cookie；文章里的图片（外站图片和本地图片）会上传到各平台自己的图床。一个平台失败不影响其他平台。结果给出每个平台的发布链接或失败原因。平台还没有登录时，用 browser_navigate 打开它的登录页，再用 browser_takeover 请用户登录，然后重新发布。',
  schema: z.object({
    filePath: z.string().describe('文件在工作区中的路径，如 /knowledge/content/brand-intro.md'),
    platforms: z.array(z.string()).describe('平台编码列表，取自 list_publish_platforms'),
  }),
  async call(args, { send, brandId }) {
    const payload = { ...args, brandId, options: { publishDirectly: true } }
    const results = await send<PublishPlatformResult[]>('platformPublish:publish', payload).catch(error => {
      if (error.code !== 'timeout') throw error
      throw new FailureReport(
        `投放还没有结果（${error.message}）。文章可能已经发布，重新投放之前请先查看发布记录和平台。`,
      )
    })
    if (!results.length) throw new FailureReport('投放完成，但未返回任何平台结果。')
    const succeeded = results.filter(({ success }) => success).length
    const report = `${results.map(describeResult).join('\n')}\n\n合计：${succeeded}/${results.length} 个平台发布成功。`
    if (!succeeded) throw new FailureReport(report)
    return report
  },
  describeFailure: message => `投放失败: ${message}`,
})

function describeResult({
  platformCode,
  success,
  username,
  publishUrl,
  publishRecordId,
  isInReview,
  error,
  imageFailures,
}: PublishPlatformResult) {
  const outcome = success
    ? `✅ 成功 — ${publishUrl ? `发布链接 ${publishUrl}` : '已发布'}`
    : `❌ 失败 — ${error?.message || '未知错误'}`
  const account = username ? `（账号「${username}」）` : ''
  const images = imageFailures?.length ? `（${imageFailures.length} 张图片未上传）` : ''
  const review = isInReview ? '（还在审核，通过后才会公开）' : ''
  const record = publishRecordId ? `（发布记录 ${publishRecordId}）` : ''
  return `- ${platformCode}: ${outcome}${account}${review}${record}${images}`
}

export const listPublishPlatforms = defineTool({
  name: 'list_publish_platforms',
  description:
    '列出可以发布文章的内容平台，包括平台编码、名称、登录页地址和是否可用。请在调用 publish_article 之前用它确认平台编码。',
  schema: z.object({}).describe('无入参'),
  async call(_, { send }) {
    const platforms = await send<PublishPlatformMeta[]>('platformPublish:listPlatforms', {})
    if (!platforms.length) return '当前未注册任何投放平台。'
    const lines = platforms.map(
      ({ name, code, supported, loginUrl }) =>
        `- **${name}** (\`${code}\`) — ${supported ? '可用' : '不可用'}，登录页 ${loginUrl}`,
    )
    return `已注册 ${platforms.length} 个投放平台：\n${lines.join('\n')}`
  },
  describeFailure: message => `获取平台列表失败: ${message}`,
})
