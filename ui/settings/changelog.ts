interface Release {
  version: `v${number}.${number}.${number}`
  /** YYYY-MM-DD. */
  date: string
  title?: string
  changes: string[]
}

/** The release history, newest first. */
export const CHANGELOG: Release[] = [
  {
    version: 'v1.8.0',
    date: '2026-12-26',
    title: '首个版本',
    changes: [
      '品牌工作空间：与品牌 Agent 对话，跟进它发现的机会与风险',
      '向 AI 平台提问，在 AI 洞察、AI 信源和 AI 情感中查看品牌表现',
      '用知识库管理品牌资料，并把文章发布到内容渠道',
      '定时任务按设定的时间自动执行，内置浏览器可随时接管',
    ],
  },
]
