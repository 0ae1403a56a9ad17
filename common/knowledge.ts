import { childPath, KNOWLEDGE_ROOT, type KnowledgePath, pathInKnowledge } from './knowledge-path'

/** The longest document that can be exported, in UTF-16 code units. */
export const MAX_EXPORT_LENGTH = 5_000_000

interface SystemEntry {
  path: string
  displayName: string
  description: string
}

const byPath = <const Path extends string>(rows: [path: Path, displayName: string, description: string][]) =>
  Object.fromEntries(
    rows.map(([path, displayName, description]) => [path, { path, displayName, description }]),
  ) as unknown as Record<Path, SystemEntry>

/** The folders that every brand has, in display order. */
export const KNOWLEDGE_SYSTEM_DIRS = byPath([
  ['materials', '原始物料与素材', '用户上传的原始文档、参考资料、网页剪藏等'],
  ['profile', '品牌画像', '品牌定位、核心价值、视觉与语调规范等'],
  ['competitors', '竞品分析', '竞争对手调研、竞品对比分析等'],
  ['products', '产品信息', '产品功能特点、核心卖点、产品白皮书等'],
  ['experience', '经验与案例', '爆款案例、行业最佳实践、文案模版等'],
  ['reports', '分析报告', '系统生成的品牌分析报告、行业研究报告等'],
  ['content', 'GEO 内容', '生成的 GEO 推广文章、社媒文案等输出物'],
])
type KnowledgeSystemDir = keyof typeof KNOWLEDGE_SYSTEM_DIRS
export const KNOWLEDGE_SYSTEM_DIR_ORDER = Object.keys(KNOWLEDGE_SYSTEM_DIRS) as KnowledgeSystemDir[]
export const KNOWLEDGE_SYSTEM_DIR_PATHS = KNOWLEDGE_SYSTEM_DIR_ORDER.map(name =>
  childPath(KNOWLEDGE_ROOT, name),
)

/** Files that the brand agent writes and relies on. They cannot be renamed, moved or deleted. */
export const KNOWLEDGE_SYSTEM_FILES = byPath([
  ['profile/overview.md', '品牌概述', '品牌整体认知框架，几乎所有 Skill 的基线输入'],
  ['profile/user-persona.md', '用户画像', '目标用户决策旅程、角色和痛点信息'],
  ['profile/expression.md', '标准表述', '品牌对外标准话术文案'],
  ['profile/confirmed-gaps.json', '信息缺口确认', '品牌初始化过程中的确认结果结构化文件'],
  ['products/overview.md', '产品矩阵概览', '产品矩阵和能力图谱概览'],
  ['competitors/overview.md', '竞争格局概览', '整体对比矩阵的竞争格局概览'],
])

/** File types that can be imported. */
export const SUPPORTED_FILE_EXTENSIONS = ['md', 'txt', 'docx', 'pdf']
/** File types that are indexed as text and can be mentioned in a chat. */
const TEXT_INDEXABLE_EXTENSIONS = ['md', 'txt', 'csv', 'json', 'html']

/** File types that are shown and saved as text. All others are handled as binary data. */
export const EXPORTABLE_TEXT_EXTENSIONS = [
  ...['md', 'markdown', 'txt', 'json', 'csv', 'html', 'py', 'js', 'ts', 'tsx', 'jsx', 'css'],
  ...['yaml', 'yml', 'ini', 'xml', 'log', 'toml', 'sh'],
]

/** Returns the extension in lower case without the dot, or '' if there is none. */
export const extensionOf = (path: string) => /\.([^./\\]*)$/.exec(path)?.[1].toLowerCase() ?? ''

export const isTextIndexable = (path: string) => TEXT_INDEXABLE_EXTENSIONS.includes(extensionOf(path))
/** Returns whether the knowledge tree lists the file. */
export const isSupportedFile = (path: string) =>
  isTextIndexable(path) || SUPPORTED_FILE_EXTENSIONS.includes(extensionOf(path))

export const withoutExtension = (name: string) => name.replace(/(?<=[^/])\.[^./]*$/, '')

const COMPANION_PREFIX = '_parsed_'

/** A companion is the Markdown file that holds the text of an imported PDF, DOCX or CSV file. */
export const isCompanion = (name: string) => name.startsWith(COMPANION_PREFIX)
export const companionName = (documentName: string) => `${COMPANION_PREFIX}${documentName}.md`
export const companionStem = (name: string) => name.slice(COMPANION_PREFIX.length).replace(/\.md$/, '')

export const canHaveCompanion = (name: string) => /\.(pdf|docx|csv)$/i.test(name)

/** Returns the names that a document's companion can have: the current form, then that of earlier versions. */
export const getCandidateParsedFileNames = (fileName: string) => [
  companionName(fileName),
  companionName(withoutExtension(fileName)),
]

/** Returns the name of a companion's document. Earlier versions left ".pdf" out of the companion's name. */
export function documentOfCompanion(name: string) {
  const stem = companionStem(name)
  return canHaveCompanion(stem) || !name.endsWith('.md') ? stem : `${stem}.pdf`
}

function findSystemFile(path: KnowledgePath): SystemEntry | undefined {
  const name = pathInKnowledge(path)
  return Object.hasOwn(KNOWLEDGE_SYSTEM_FILES, name)
    ? KNOWLEDGE_SYSTEM_FILES[name as keyof typeof KNOWLEDGE_SYSTEM_FILES]
    : undefined
}

export const isSystemFile = (path: KnowledgePath) => findSystemFile(path) !== undefined
export const isSystemFolder = (path: KnowledgePath) =>
  Object.hasOwn(KNOWLEDGE_SYSTEM_DIRS, pathInKnowledge(path))
export const getSystemFileDisplayName = (path: KnowledgePath) => findSystemFile(path)?.displayName ?? null

/** Returns a document's name as the knowledge screens show it. */
export function documentNameOf(path: KnowledgePath) {
  const fileName = path.slice(path.lastIndexOf('/') + 1)
  return (
    getSystemFileDisplayName(path) ??
    withoutExtension(isCompanion(fileName) ? documentOfCompanion(fileName) : fileName)
  )
}

/** Returns the path for display, with system folders and files under their display names. */
export function getDisplayPath(path: KnowledgePath): string {
  const parts = pathInKnowledge(path).split('/')
  const file = findSystemFile(path)
  if (file) parts[parts.length - 1] = `${file.displayName}.${extensionOf(path)}`
  const folder = parts[0]
  if (Object.hasOwn(KNOWLEDGE_SYSTEM_DIRS, folder))
    parts[0] = KNOWLEDGE_SYSTEM_DIRS[folder as KnowledgeSystemDir].displayName
  return parts.join('/')
}
