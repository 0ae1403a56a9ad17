import { extensionOf, KNOWLEDGE_SYSTEM_DIRS } from '../../common/knowledge'
import {
  isKnowledgePath,
  KNOWLEDGE_ROOT,
  type KnowledgePath,
  readKnowledgePath,
} from '../../common/knowledge-path'

/** File types that open in the knowledge tab's editor. Any other name may be a folder. */
const EDITOR_EXTENSIONS = ['md', 'pdf', 'docx', 'txt', 'csv', 'json', 'xlsx', 'pptx', 'html', 'htm']

interface BrandLink {
  /** The lines to show, taken from the text after "#". */
  lines: string | null
  /** Present if the link points into the knowledge folder. */
  knowledgeItem?: KnowledgePath
  /** Whether the item is a file, judging by its name. */
  isFile?: boolean
  /** The first folder inside the brand's folder. */
  folder: string
}

/** Parses a link inside a brand, such as "/brands/b1/knowledge/%E6%8A%A5%E5%91%8A.md#L3-7". */
export function readBrandLink(link: string): BrandLink {
  // A "#" that belongs to a name is escaped in a link.
  const [path, ...rest] = link.split('#')
  const lines = rest.length ? decoded(rest.join('#')) : null
  const wholePath = decoded(path)
  const belowBrand = /\/brands\/[^/]+\/(.+)/s.exec(wholePath)?.[1] ?? wholePath
  const folder = belowBrand.split('/')[0]
  if (!isKnowledgePath(belowBrand) && !Object.hasOwn(KNOWLEDGE_SYSTEM_DIRS, folder)) return { lines, folder }
  const knowledgeItem = readKnowledgePath(belowBrand)
  if (knowledgeItem === KNOWLEDGE_ROOT) return { lines, folder }
  return { lines, folder, knowledgeItem, isFile: EDITOR_EXTENSIONS.includes(extensionOf(knowledgeItem)) }
}

function decoded(text: string) {
  try {
    return decodeURIComponent(text)
  } catch (error) {
    console.warn('Failed to decode path in navigateToPath:', error)
    return text
  }
}
