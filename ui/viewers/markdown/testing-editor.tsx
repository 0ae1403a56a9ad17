// The document editor on a page of its own, for tests in a real browser.
import '../../styles.css'
import type { Node } from '@tiptap/pm/model'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { TooltipProvider } from '../../kit/tooltip'
import { MarkdownRenderer } from './markdown-renderer'
import { describe, isBlank } from './write-markdown'

export interface EditorPage {
  /** Shows a document as if it had just been opened. */
  open(text: string): void
  /** What would be saved now. */
  text: string
  /** Describes everything that the editor shows. */
  describeAll(): string[]
}

function TestEditor() {
  const [file, setFile] = useState({ content: '', revision: 0 })
  const page: EditorPage = {
    open(content) {
      page.text = content
      flushSync(() => setFile(({ revision }) => ({ content, revision: revision + 1 })))
    },
    text: file.content,
    describeAll() {
      // ProseMirror keeps the view of the document here.
      const surface = document.querySelector('.ProseMirror') as Element & { pmViewDesc: { node: Node } }
      return surface.pmViewDesc.node.children.filter(node => !isBlank(node)).map(describe)
    },
  }
  Object.assign(window, { editorPage: page })
  return (
    <TooltipProvider>
      <MarkdownRenderer
        key={file.revision}
        {...file}
        fileType="md"
        readOnly={false}
        editorRef={null}
        onChange={text => (page.text = text)}
        onFocus={() => {}}
        onBlur={() => {}}
      />
    </TooltipProvider>
  )
}

createRoot(document.getElementById('root')!).render(<TestEditor />)
