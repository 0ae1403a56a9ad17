import htmlToDocx from '@turbodocx/html-to-docx'

/**
 * Returns a PDF with the given lines on each page, the first one larger. "¦" in a line changes the font, and "↑" raises the rest of the line by half a line. The Chinese
 * font is not embedded, so reading needs the CMaps. The field value stands in a form on the first page.
 */
export function chinesePdf(pages: string[][], { fieldValue = '', program = '' } = {}): Buffer {
  const hex = (text: string) => Buffer.from(text, 'utf16le').swap16().toString('hex')
  const field = `<< /Type /Annot /Subtype /Widget /FT /Tx /T (a) /V <feff${hex(fieldValue)}> /Rect [200 768 300 782] >>`
  const font = `/Type /Font /BaseFont /STSong-Light`
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, i) => `${4 + 2 * i} 0 R`).join(' ')}] >>`,
    `<< ${font} /Subtype /Type0 /Encoding /UniGB-UCS2-H /DescendantFonts [<< ${font} /Subtype /CIDFontType0
      /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 4 >>
      /FontDescriptor << /Type /FontDescriptor /FontName /STSong-Light /Flags 6 >> >>] >>`,
    ...pages.flatMap((lines, i) => {
      const shown = lines.flatMap((line, row) =>
        line.split(/¦|(?=↑)/).map((part, j) => {
          const rise = part.startsWith('↑') ? 7 : 0
          const string = hex(part.replace('↑', ''))
          return `/F${1 + (j % 2)} ${row ? 10 : 14} Tf ${rise} Ts <${string}> ${j ? 'Tj' : "'"}`
        }),
      )
      const text = `BT 14 TL 40 800 Td ${shown.join(' ')} ET`
      return [
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents ${5 + 2 * i} 0 R
          /Resources << /Font << /F1 3 0 R /F2 3 0 R >> >> /Annots [${i ? '' : field}] >>`,
        `<< /Length ${text.length} >>\nstream\n${text}\nendstream`,
      ]
    }),
  ]
  let body = '%PDF-1.4\n'
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`
  for (const [i, object] of objects.entries()) {
    table += `${String(body.length).padStart(10, '0')} 00000 n \n`
    body += `${i + 1} 0 obj\n${object}\nendobj\n`
  }
  const trailer = `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R /Info << /Creator (${program}) >> >>\nstartxref\n${body.length}\n%%EOF`
  return Buffer.from(body + table + trailer)
}

export const wordDocument = async (html: string) => (await htmlToDocx(html)) as Buffer
