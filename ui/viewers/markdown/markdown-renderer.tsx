import {
  memo,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import 'vditor/dist/index.css'
import { useTheme } from '../../app/theme'
import { Waiting } from '../../kit/placeholders'
import { tracker } from '../../usage/tracker'
import { HIGHLIGHT_CLS, useScrollTarget } from '../selection/use-scroll-target'
import { ViewFailure } from '../view-failure'
import type { MarkdownViewProps } from '../view-props'
import { findHeadings } from './line-map'
import { createMarkdownEditor, type MarkdownEditor } from './markdown-editor'
import './markdown-editor.css'
import { showLocalPictures } from './show-local-pictures'
import { toolbarIcons } from './toolbar'

/** Shows Markdown as formatted text that is edited in place. */
export const MarkdownRenderer = memo(function MarkdownRenderer({
  content,
  revision,
  readOnly,
  placeholder = '在此输入 Markdown 内容...',
  brandId,
  filePath,
  fileType,
  editorRef,
  onChange,
  onFocus,
  onBlur,
  onHeadingsChange,
}: MarkdownViewProps) {
  const { resolvedTheme } = useTheme()
  const host = useRef<HTMLDivElement>(null)
  const [editor, setEditor] = useState<MarkdownEditor>()
  /** Set until the editor shows the text. */
  const [progress, setProgress] = useState<number | undefined>(0)
  const [hasFailed, setHasFailed] = useState(false)
  useImperativeHandle(editorRef, () => ({ getSelectionLineRange: () => editor?.getSelectionLineRange() }))

  const handleChange = useEffectEvent((text: string) => {
    onChange(text)
    onHeadingsChange?.(findHeadings(text))
  })

  useEffect(() => {
    if (hasFailed) return
    let isPresent = true
    const creation = createMarkdownEditor({ readOnly, placeholder, onChange: handleChange }).then(
      created => {
        if (isPresent) {
          created.surface.toggleAttribute('data-select-all', readOnly)
          host.current!.append(created.element)
          setEditor(created)
        }
        return created
      },
      error => {
        console.error('Failed to create the Markdown editor:', error)
        setHasFailed(true)
      },
    )
    return () => {
      isPresent = false
      void creation.then(created => created?.destroy())
    }
  }, [readOnly, placeholder, hasFailed])

  useLayoutEffect(() => editor?.setTheme(resolvedTheme === 'dark'), [editor, resolvedTheme])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new revision can bring back the same text
  useLayoutEffect(() => {
    const loading = new AbortController()
    editor?.setText(content, loading.signal, setProgress).then(
      () => setProgress(undefined),
      error => {
        if (loading.signal.aborted) return
        console.error('Failed to show the Markdown text:', error)
        setEditor(undefined)
        setHasFailed(true)
      },
    )
    return () => loading.abort()
  }, [editor, content, revision])

  useLayoutEffect(
    () => (editor && filePath ? showLocalPictures(editor.surface, filePath) : undefined),
    [editor, filePath],
  )

  useEffect(() => {
    if (!editor || readOnly) return
    // The panels for links and tables have fields of their own.
    const listeners = new AbortController()
    editor.element.addEventListener('focusin', onFocus, listeners)
    editor.element.addEventListener(
      'focusout',
      ({ relatedTarget }) => editor.element.contains(relatedTarget as Node) || onBlur(),
      listeners,
    )
    return () => listeners.abort()
  }, [editor, readOnly, onFocus, onBlur])

  const isReady = progress === undefined
  // A new document is there to be written in, unless the user is already busy elsewhere.
  const isBlank = isReady && !readOnly && content === ''
  useEffect(() => {
    if (isBlank && !document.activeElement?.matches(':read-write, [role=dialog], [role=dialog] *'))
      editor?.surface.focus()
  }, [editor, isBlank])

  useScrollTarget(isReady, range => {
    const blocks = editor?.findBlocks(range) ?? []
    for (const block of blocks) block.classList.add(HIGHLIGHT_CLS)
    if (blocks.length) {
      blocks[0].scrollIntoView({ block: 'center' })
      tracker.track('editor_ref_highlight', {
        brand_id: brandId,
        file_type: fileType,
        renderer: 'markdown',
        match_method: 'hash',
        start_line: range.startLine,
        end_line: range.endLine,
      })
    }
    return () => {
      for (const block of blocks) block.classList.remove(HIGHLIGHT_CLS)
    }
  })

  if (hasFailed) return <ViewFailure title="编辑器加载失败" onRetry={() => setHasFailed(false)} />
  return (
    <>
      <div ref={host} inert={!isReady} className="markdown-editor absolute inset-0 inert:opacity-0" />
      {!isReady && (
        <Waiting
          className="tabular-nums"
          text={editor ? `正在打开文档... ${Math.floor(progress * 100)}%` : '正在加载编辑器...'}
        />
      )}
      {toolbarIcons.map(([name, Icon]) => {
        const button = editor?.element.querySelector(`.vditor-toolbar button[data-type=${name}]`)
        return button && createPortal(<Icon />, button, name)
      })}
    </>
  )
})
