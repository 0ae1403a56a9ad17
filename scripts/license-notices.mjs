import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { root } from './page-scripts.mjs'

const NOTICE_FILE = /^(licen[cs]e|copying|notice)/i

/** Returns the licence notices of Node.js and of all packages that a release may contain, as one text. */
export async function collectLicenseNotices() {
  const { packages } = JSON.parse(await readFile(join(root, 'package-lock.json'), 'utf8'))
  const shipped = Object.entries(packages).filter(
    ([path, { dev }]) => path && !dev && existsSync(join(root, path)),
  )
  const notices = await Promise.all(shipped.map(([path]) => noticeOf(join(root, path))))
  return `${[...new Set(notices)].join(`\n\n${'-'.repeat(80)}\n\n`)}\n`
}

async function noticeOf(folder) {
  const { name, version, license, author, homepage } = JSON.parse(
    await readFile(join(folder, 'package.json'), 'utf8'),
  )
  const entries = await readdir(folder, { withFileTypes: true })
  const files = entries.filter(entry => entry.isFile() && NOTICE_FILE.test(entry.name))
  const texts = await Promise.all(files.map(file => readFile(join(folder, file.name), 'utf8')))
  // A few packages only name their licence.
  const origin = [author?.name ?? author, homepage].filter(Boolean).join(', ')
  return [`${name} ${version} (${license})`, ...(texts.length ? texts : [origin])]
    .map(text => text.trim())
    .join('\n\n')
}
