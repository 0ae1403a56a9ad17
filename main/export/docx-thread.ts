import htmlToDocx from '@turbodocx/html-to-docx'
import { serveJob } from '../base/thread-job'

export async function convertToDocx({ page, title }: { page: string; title: string }): Promise<Uint8Array> {
  const document = await htmlToDocx(page, null, {
    title,
    pageSize: { width: 12_240, height: 15_840 },
    margins: { top: 1440, bottom: 1440, left: 1800, right: 1800, header: 720, footer: 720, gutter: 0 },
    font: 'Times New Roman',
    fontSize: 22, // half points
    table: { row: { cantSplit: true } },
  })
  return document as Buffer
}

serveJob(convertToDocx)
