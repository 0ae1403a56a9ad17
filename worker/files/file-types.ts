const list = (names: string) => new Set(names.split(/\s+/))

const ALLOWED_EXTENSIONS = list(
  `.txt .md .markdown .rst .log .json .yaml .yml .toml .ini .env .html .htm .xml .svg .css .scss .sass .less
   .js .ts .jsx .tsx .py .java .go .rs .c .cpp .h .hpp .sh .bat .csv .tsv .sql`,
)

/** Names without a dot, such as "Makefile", are allowed anyway and need no entry. */
const ALLOWED_BASENAMES = list('.gitignore .dockerignore .editorconfig .prettierrc .eslintrc')

export type FileOperation = '读取' | '写入' | '编辑'

const baseNameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1).toLowerCase()

const fromLastDot = (text: string) => /\.[^.]*$/.exec(text)?.[0].toLowerCase() ?? ''

/** Returns the extension in lower case with its dot, or the empty text. */
export const dottedExtensionOf = (path: string) => fromLastDot(baseNameOf(path))

/** The agent works on text only. Every type that is not listed, such as PDF or an archive, is refused. */
export function isAllowedFile(path: string, { allowScreenshots = false } = {}): boolean {
  const extension = dottedExtensionOf(path)
  return (
    extension === '' ||
    ALLOWED_EXTENSIONS.has(extension) ||
    ALLOWED_BASENAMES.has(baseNameOf(path)) ||
    (allowScreenshots && extension === '.png')
  )
}

export const getFileExtensionError = (path: string, operation: FileOperation) =>
  `文件操作被拒绝：${operation} 操作不允许用于非文档类文件（扩展名: ${fromLastDot(path)}）。` +
  '只能操作文本和代码类文件，如 .txt, .md, .json, .yaml, .html, .css, .js, .ts, .py 等。'

export const getReadOnlyError = (operation: FileOperation) =>
  `文件操作被拒绝：${operation} 操作在只读模式下被禁止。`

export const getWrongFolderError = (path: string, writableFolder: string) =>
  `文件操作被拒绝：用户只看得到 /${writableFolder}/ 里的文件，${path} 不在其中。请改用 /${writableFolder}/ 下的路径。`

export const CONTENT_MISSING =
  '文件操作被拒绝：content 是空的，所以没有写入。请把完整的正文放进 content 重新调用；修改已有的文件用 edit_file。'
