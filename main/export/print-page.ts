import { escapeHtml } from '../../common/escape-html'

const STYLE = `
  @page { size: A4; margin: 2cm; }
  body {
    margin: 0;
    width: 17cm;
    font: 14px/1.75 system-ui, "PingFang SC", "Microsoft YaHei", "Source Han Sans SC", "Noto Sans CJK SC", "SimSun",
      "SimHei", sans-serif;
    color: #1f2328;
    overflow-wrap: break-word;
  }
  h1, h2, h3 { font-weight: 600; line-height: 1.4; break-after: avoid; }
  h1 { font-size: 22px; }
  h2 { font-size: 18px; }
  h3 { font-size: 16px; }
  /* Half of a collapsed border lies outside the table and would be cut off at the margin. */
  table { border-collapse: collapse; width: calc(100% - 1px); margin: 1em 0; }
  tr { break-inside: avoid; }
  th, td { border: 1px solid #ddd; padding: 6px 10px; }
  /* Beside a long text, short Chinese words would break into pieces. Seven such columns do not fit on the page. */
  table:not(:has(th:nth-child(7))) :is(th, td) { min-width: 5em; }
  th { background: #f6f8fa; }
  th:not([align]) { text-align: left; }
  /* Paper does not scroll, so long lines wrap. */
  pre { background: #f6f8fa; border-radius: 6px; padding: 12px; overflow: auto; white-space: pre-wrap; }
  code { font-family: "JetBrains Mono", "SFMono-Regular", monospace; }
  blockquote { border-left: 3px solid #ddd; margin: 0; padding-left: 12px; color: #666; }
  /* A taller picture would be cut at the end of the page. */
  img { max-width: 100%; max-height: 25cm; }
  a { color: #0969da; }
`

/** Wraps an HTML body in a page that is laid out for A4 paper. */
export const renderExportHtml = (body: string, title: string) =>
  `<!DOCTYPE html>
<html lang="zh-CN">
<head><meta charset="UTF-8"><title>${escapeHtml(title)}</title><style>${STYLE}</style></head>
<body>${body}</body>
</html>`
