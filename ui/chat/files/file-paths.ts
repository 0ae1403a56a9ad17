// A reference is a percent-encoded path that may end in a line range such as "#L3-7".
import { decodePath } from '../../../common/decode-path'

const KNOWLEDGE_ROOT = /^\/?knowledge(\/|$)/

export function splitLineRange(reference: string) {
  const lines = /#L\d+(-\d+)?$/.exec(reference)?.[0] ?? ''
  return { file: reference.slice(0, reference.length - lines.length), lines }
}

/** Encodes only the characters that would end a tag or be misread, so that the agent can still read the path. */
export const escapePath = (path: string) => path.replace(/[%"<>#]/g, encodeURIComponent)

/** Rewrites a fully encoded reference, keeping encoded only what `escapePath` encodes. */
export function toReadableReference(reference: string) {
  const { file, lines } = splitLineRange(reference)
  return escapePath(decodePath(file)) + lines
}

/** Encodes each "#" before the file's extension, which the agent writes as it stands in the name. */
export const escapeHashesInName = (href: string) => href.replace(/#(?=.*\.[a-z]\w*(#|$))/gi, '%23')

/** Puts the brand's folder in front of a path that names none. A knowledge folder may itself be called "brands". */
export function qualifyPath(path: string, brandId: string | undefined) {
  if (!brandId || (path.includes('/brands/') && !KNOWLEDGE_ROOT.test(path))) return path
  return `/brands/${brandId}/${path.replace(/^\//, '')}`
}

export function isUnderKnowledge(rawPath: string) {
  const path = rawPath.replaceAll('\\', '/')
  return KNOWLEDGE_ROOT.test(path) || KNOWLEDGE_ROOT.test(/(?:^|\/)brands\/[^/]+(.*)$/s.exec(path)?.[1] ?? '')
}
