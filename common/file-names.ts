import { AppError } from './app-error'

const reservedCharacters = /[\\/?:*"<>|\p{Cc}]/gu
/** Windows treats these names as devices, whatever their extension. */
const deviceName = /^(con|prn|aux|nul|(com|lpt)[1-9¹²³]) *(\.|$)/i
/** In bytes on Linux, and in UTF-16 code units on Windows and macOS. */
export const MAX_NAME_LENGTH = 255
/** The rest is left for a counter, a prefix and the extension. */
const MAX_TITLE_BYTES = 200

/** Turns a title into a file name, without extension, that every system accepts. */
export function fileNameFromTitle(title: string, fallback = '未命名'): string {
  const cleaned = title.replace(/\s+/g, ' ').replace(reservedCharacters, '_')
  // A leading dot would hide the file.
  const name = shortenFileName(cleaned).replace(/^[. ]+|[. ]+$/g, '')
  return deviceName.test(name) ? `_${name}` : name || fallback
}

/** Shortens a name without extension to a length that every file system accepts. */
export function shortenFileName(name: string): string {
  const { read } = new TextEncoder().encodeInto(name, new Uint8Array(MAX_TITLE_BYTES))
  return name.slice(0, read).trimEnd()
}

/** Throws a message for the user if this system cannot store a file or folder of that name. */
export function assertWritableFileName(name: string, platform = process.platform) {
  const { length } = platform === 'linux' ? new TextEncoder().encode(name) : name
  const problem = length > MAX_NAME_LENGTH ? '名称太长' : platform === 'win32' && windowsProblem(name)
  if (problem)
    throw new AppError('validation', `无法使用名称“${name}”：${problem}`, { type: 'unusable_name' })
}

function windowsProblem(name: string) {
  if (name.search(reservedCharacters) >= 0) return '名称不能包含 \\ / ? : * " < > | 这些字符'
  if (/[. ]$/.test(name)) return '名称不能以句点或空格结尾'
  if (deviceName.test(name)) return '这是 Windows 保留的名称，请换一个'
}
