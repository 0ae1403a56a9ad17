import { writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { LIMITS } from '../common/limits'
import { createImports } from '../main/knowledge/import/imports'
import { chinesePdf } from '../main/knowledge/import/testing-documents'
import { BRAND } from '../main/knowledge/testing'
import { chineseText, withKnowledge } from './support/knowledge'
import { report } from './support/report'
import { timeWithStall } from './support/stalls'

export default () =>
  withKnowledge(async ({ db, knowledge, userDataDir }) => {
    const withoutWindow = { webViews: { get: () => undefined }, broadcast() {} }
    const imports = createImports({ db, knowledge, programDir: resolve('out/main'), ...withoutWindow })
    const line = () => chineseText(40).replaceAll('\n', '')
    const pdf = chinesePdf(Array.from({ length: 500 }, () => Array.from({ length: 50 }, line)))
    // Padding before the end of the file stands in for pictures, which the parser does not read.
    const end = pdf.lastIndexOf('startxref')
    const padding = Buffer.alloc(LIMITS.MAX_FILE_SIZE - pdf.length, ' ')
    const file = join(userDataDir, 'large.pdf')
    writeFileSync(file, Buffer.concat([pdf.subarray(0, end), padding, pdf.subarray(end)]))
    const time = await timeWithStall(() => imports.queueFor(BRAND).importFile(file))
    report('A PDF of 20 MiB with 500 pages and 1,000,000 characters', `${time} (aim: a stall below 50 ms)`)
  })
