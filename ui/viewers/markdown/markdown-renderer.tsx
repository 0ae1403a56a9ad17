/*
 * Hosts the ProseMirror-based editor in React, passing text in and carrying changes, focus and
 * selection state out. One layout effect creates the editor; once that is in state, the next two
 * give it the file's path and load the text, in this order. While `progress` is a number, the
 * surface is inert and hidden behind a waiting text, which keeps the user from editing during a
 * load. Updates from the editor then feed the toolbar and the panel, whose commands act on the
 * same view.
 */
import type { Command } from '@tiptap/pm/state'
import {
  memo,
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { Waiting } from '../../kit/placeholders'
import { tracker } from '../../usage/tracker'
import { useScrollTarget } from '../selection/use-scroll-target'
import { ViewFailure } from '../view-failure'
import type { MarkdownViewProps } from '../view-props'
import { findHeadings } from './line-map'
import { MarkdownEditor } from './markdown-editor'
import './markdown-editor.css'
import { findPanelTarget, type PanelTarget } from './panel-target'
import { EditorPanel } from './panels'
import { describeFormats, Toolbar } from './toolbar'

/**
 * Compares by content. Two missing targets are equal as well, since both give undefined.
 */
const isSamePanel = (one?: PanelTarget, other?: PanelTarget) => JSON.stringify(one) === JSON.stringify(other)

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
  const root = useRef<HTMLDivElement>(null)
  const host = useRef<HTMLDivElement>(null)
  const [editor, setEditor] = useState<MarkdownEditor>()
  /** Set until the editor shows the text. */
  const [progress, setProgress] = useState<number | undefined>(0)
  const [hasFailed, setHasFailed] = useState(false)
  const [formats, setFormats] = useState('')
  const [panel, setPanel] = useState<PanelTarget>()
  const [hasFocus, setHasFocus] = useState(false)
  // A link that the user has started. It outranks the panel of the selection and stays until its
  // panel is closed, even without focus.
  const [newLink, setNewLink] = useState<PanelTarget>()
  useImperativeHandle(editorRef, () => ({ getSelectionLineRange: () => editor?.getSelectionLineRange() }))

  // An effect event sees the latest props, so a new `onChange` from the parent does not rebuild
  // the editor.
  const handleChange = useEffectEvent((text: string) => {
    onChange(text)
    onHeadingsChange?.(findHeadings(text))
  })

  // After a failure the host element is not rendered, so nothing can be created. Setting
  // `hasFailed` also runs the cleanup, which destroys the broken editor, and a retry builds a new
  // one.
  useLayoutEffect(() => {
    if (hasFailed) return
    const created = new MarkdownEditor(host.current!, {
      readOnly,
      placeholder,
      onChange: handleChange,
      onLink: setNewLink,
      onUpdate({ state }) {
        if (readOnly) return
        setFormats(describeFormats(state))
        const target = findPanelTarget(state)
        // Keeping the known object for an equal target lets React skip a render on most key
        // presses.
        setPanel(known => (isSamePanel(known, target) ? known : target))
      },
    })
    setEditor(created)
    return () => created.destroy()
  }, [readOnly, placeholder, hasFailed])

  useLayoutEffect(() => {
    if (editor) editor.pictures.documentPath = filePath
  }, [editor, filePath])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new revision can bring back the same text
  useLayoutEffect(() => {
    const loading = new AbortController()
    editor?.setText(content, loading.signal, setProgress).then(
      () => setProgress(undefined),
      error => {
        // A newer text or an unmount has ended this load, which is not a failure.
        if (loading.signal.aborted) return
        console.error('Failed to show the Markdown text:', error)
        setEditor(undefined)
        setHasFailed(true)
      },
    )
    return () => loading.abort()
  }, [editor, content, revision])

  useEffect(() => {
    if (readOnly) return
    // The toolbar and the panels have buttons and fields of their own.
    const element = root.current!
    // The controller itself serves as the listener options, because it has a `signal` property.
    const listeners = new AbortController()
    element.addEventListener(
      'focusin',
      () => {
        setHasFocus(true)
        onFocus()
      },
      listeners,
    )
    element.addEventListener(
      'focusout',
      ({ relatedTarget }) => {
        // Focus that moves from the text to a toolbar button stays inside. If nothing receives the
        // focus, `relatedTarget` is null and this counts as a blur.
        if (element.contains(relatedTarget as Node)) return
        setHasFocus(false)
        onBlur()
      },
      listeners,
    )
    return () => listeners.abort()
  }, [readOnly, onFocus, onBlur])

  // The comparison must be with undefined, because a load begins at 0.
  const isReady = progress === undefined
  // A new document is there to be written in, unless the user is already busy elsewhere.
  const isBlank = isReady && !readOnly && content === ''
  useEffect(() => {
    if (isBlank && !document.activeElement?.matches(':read-write, [role=dialog], [role=dialog] *'))
      editor?.view.focus()
  }, [editor, isBlank])

  useScrollTarget(isReady, range => {
    const removeMark = editor?.highlightLines(range)
    if (removeMark)
      tracker.track('editor_ref_highlight', {
        brand_id: brandId,
        file_type: fileType,
        renderer: 'markdown',
        match_method: 'hash',
        start_line: range.startLine,
        end_line: range.endLine,
      })
    return () => removeMark?.()
  })

  const run = useCallback(
    (command: Command) => {
      if (!editor) return
      // This can move the selection, so the state is read only afterwards. Otherwise the command
      // would act on the old place.
      editor.ensureCaret()
      command(editor.view.state, editor.view.dispatch, editor.view)
      editor.view.focus()
    },
    [editor],
  )
  // This return must stay below the hooks, which React needs to run in every render.
  if (hasFailed) return <ViewFailure title="编辑器加载失败" onRetry={() => setHasFailed(false)} />
  // Without a caret, only undoing and redoing depend on the text.
  const shownFormats = hasFocus ? formats : formats.replace(/\b(?!undo|redo)[\w-]+/g, '')
  const shownPanel = newLink ?? (hasFocus ? panel : undefined)
  return (
    <>
      <div
        ref={root}
        inert={!isReady}
        className="markdown-editor absolute inset-0 flex flex-col inert:hidden"
      >
        {!readOnly && <Toolbar formats={shownFormats} run={run} onLink={editor?.startLink} />}
        <div ref={host} className="relative min-h-0 flex-1 overflow-y-auto">
          {editor && shownPanel && (
            <EditorPanel
              view={editor.view}
              target={shownPanel}
              isNew={!!newLink}
              onChange={target => newLink && setNewLink(target)}
              onClose={() => {
                // Both are cleared, or the panel of the selection would take the new link's place.
                // The next editor update can bring that one back.
                setNewLink(undefined)
                setPanel(undefined)
              }}
            />
          )}
        </div>
      </div>
      {!isReady && (
        <Waiting className="tabular-nums" text={`正在打开文档... ${Math.floor(progress * 100)}%`} />
      )}
    </>
  )
})
