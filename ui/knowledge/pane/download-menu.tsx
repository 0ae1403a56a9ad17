import { useMutation } from '@tanstack/react-query'
import { Download } from 'lucide-react'
import { IconButton } from '../../kit/icon-button'
import { Menu, MenuContent, MenuItem, MenuTrigger } from '../../kit/menu'
import { text } from '../../texts'
import type { DocumentItem } from '../item-of-path'
import { isTextItem } from './document-files'
import { downloadDocument, type ExportFormat, exportDocument } from './download-and-export'

const t = text('workspace')

/** Downloads the file. A text document can also be exported to Word and PDF. */
export function DownloadMenu({
  item,
  save,
  read,
}: {
  item: DocumentItem
  save(): Promise<void>
  read(): Promise<string>
}) {
  const { mutate: exportAs, isPending } = useMutation({
    mutationFn: (format: ExportFormat) => exportDocument(item, read, format),
  })
  const download = () => downloadDocument(item, save)
  const button = { label: t('knowledge.editor.download'), children: <Download className="size-4" /> }

  if (!isTextItem(item)) return <IconButton {...button} onClick={download} />
  return (
    <Menu modal={false}>
      <MenuTrigger render={<IconButton {...button} busy={isPending} />} />
      <MenuContent align="end">
        <MenuItem onSelect={download}>{t('knowledge.editor.exportMarkdown')}</MenuItem>
        <MenuItem disabled={isPending} onSelect={() => exportAs('docx')}>
          {t('knowledge.editor.exportWord')}
        </MenuItem>
        <MenuItem disabled={isPending} onSelect={() => exportAs('pdf')}>
          {t('knowledge.editor.exportPdf')}
        </MenuItem>
      </MenuContent>
    </Menu>
  )
}
