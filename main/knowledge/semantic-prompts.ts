import type { KnowledgeHit } from '../../common/knowledge-records'
import { sliceText } from '../../common/slice-text'

const EXCERPT_LENGTH = 300

export const REWRITE_SYSTEM_PROMPT = `你是搜索查询改写助手。请把用户输入的简短搜索词扩展成几个相关的关键词，让全文搜索找到更多相关内容。

规则：
1. 第一个关键词必须是用户的原始查询，不做任何改动。
2. 之后给出 2 到 4 个意思相近、说法不同的关键词，例如同义词、相关概念或其他角度的表述。
3. 结果是一个由字符串组成的 JSON 数组。

示例：
品牌优势 → ["品牌优势", "核心竞争力", "差异化卖点", "品牌特色", "独特价值"]
用户画像 → ["用户画像", "目标人群", "客户特征", "消费者需求", "典型用户"]
竞品 → ["竞品", "竞争对手", "同类品牌", "竞争格局", "替代产品"]
定价策略 → ["定价策略", "价格体系", "价格区间", "收费方式", "促销折扣"]

请改写接下来的查询，只返回 JSON 数组。`

export const RERANK_SYSTEM_PROMPT = `你是搜索结果排序助手。你会收到一个查询和一组搜索结果，每条结果带有序号、标题和摘录。请按语义相关性重新排序：

1. 逐条判断结果与查询的相关程度。
2. 最相关的排在最前面。
3. 完全无关的结果不要列出。
4. 返回一个 JSON 对象，字段 "ranked" 是排序后的序号列表，序号从 0 开始，例如 {"ranked": [2, 0, 1]}。

只返回这个 JSON 对象，不要附加其他文字。只能使用输入中出现过的序号，不得编造不存在的序号。`

export function buildRerankUserMessage(query: string, results: KnowledgeHit[]): string {
  const blocks = results.map(({ title, tags, content_snippet }, index) =>
    [
      `[${index}] 标题：${title}`,
      `    标签：${tags.join(', ') || '无'}`,
      `    摘录：${sliceText(content_snippet, 0, EXCERPT_LENGTH)}`,
    ].join('\n'),
  )
  return `查询：${query}\n\n搜索结果：\n${blocks.join('\n\n')}\n\n请按语义相关性重新排序，并以 JSON 返回。`
}
