import { memo, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTheme } from '../../app/theme'
import { tracker } from '../../usage/tracker'
import { findButtonTop, type Passage } from '../selection/passage'
import { HIGHLIGHT_CLS, useScrollTarget } from '../selection/use-scroll-target'
import type { CodeViewProps } from '../view-props'
import { indentJson } from './indent-json'
import { editorOptions, languageOf, monaco } from './monaco'
import type * as Monaco from './monaco-bundle'

type Editor = Monaco.editor.IStandaloneCodeEditor

/** Gives a new editor the time to lay out its lines. */
const REVEAL_DELAY_MS = 100

function readPassage(editor: Editor): Passage | undefined {
  const selection = editor.getSelection()
  const text = selection && editor.getModel()?.getValueInRange(selection).trim()
  const position = text && editor.getScrolledVisiblePosition(selection.getEndPosition())
  if (!position) return undefined
  const { height } = editor.getLayoutInfo()
  const top = Math.min(position.top, height)
  const { startLineNumber, endLineNumber, endColumn } = selection
  return {
    text,
    top: findButtonTop({ top, bottom: top + position.height }, 0, height),
    left: position.left,
    domStartOffset: 0,
    startLine: startLineNumber,
    // A selection of whole lines ends at the start of the next one.
    endLine: endColumn === 1 ? endLineNumber - 1 : endLineNumber,
  }
}

/** Shows code and plain text with line numbers. */
export const CodeTextRenderer = memo(function CodeTextRenderer(props: CodeViewProps) {
  const { content, revision, fileType, readOnly, brandId } = props
  const { resolvedTheme } = useTheme()
  const host = useRef<HTMLDivElement>(null)
  const [editor, setEditor] = useState<Editor>()
  const latest = useEffectEvent(() => props)

  useEffect(() => monaco.editor.setTheme(resolvedTheme), [resolvedTheme])

  useEffect(() => {
    const editor = monaco.editor.create(host.current!, {
      ...editorOptions,
      language: languageOf(fileType),
      readOnly,
    })
    const reportSelection = () => latest().onSelectionChange(readPassage(editor))
    // A flush is the replacement of the whole text below, which is not an edit.
    editor.onDidChangeModelContent(
      ({ isFlush }) => isFlush || latest().onChange(editor.getValue({ preserveBOM: true, lineEnding: '' })),
    )
    editor.onDidFocusEditorText(() => latest().onFocus())
    editor.onDidBlurEditorText(() => latest().onBlur())
    editor.onDidChangeCursorSelection(reportSelection)
    editor.onDidScrollChange(reportSelection)
    setEditor(editor)
    return () => editor.dispose()
  }, [fileType, readOnly])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new revision can bring back the same text
  useEffect(() => {
    if (!editor) return
    const view = editor.saveViewState()
    editor.setValue(readOnly && fileType === 'json' ? indentJson(content) : content)
    editor.restoreViewState(view)
  }, [editor, content, revision, fileType, readOnly])

  useScrollTarget(!!editor, range => {
    const lineCount = editor?.getModel()?.getLineCount() ?? 1
    const [start, end] = [range.startLine, range.endLine].map(line => Math.min(line, lineCount))
    tracker.track('editor_ref_highlight', {
      brand_id: brandId,
      file_type: fileType,
      renderer: 'code_text',
      match_method: 'hash',
      start_line: start,
      end_line: end,
    })
    const marks = editor?.createDecorationsCollection()
    const timer = setTimeout(() => {
      const lines = new monaco.Range(start, 1, end, 1)
      editor?.revealRangeInCenter(lines, monaco.editor.ScrollType.Smooth)
      marks?.set([{ range: lines, options: { isWholeLine: true, className: HIGHLIGHT_CLS } }])
    }, REVEAL_DELAY_MS)
    return () => {
      clearTimeout(timer)
      marks?.clear()
    }
  })

  return <div ref={host} className="absolute inset-0 [text-autospace:no-autospace]" />
})
