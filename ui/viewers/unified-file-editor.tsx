import {
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useImperativeHandle,
  useRef,
  useState,
} from 'react'
import { useStore } from 'zustand'
import { PanelHeader } from '../kit/panel-header'
import { Waiting } from '../kit/placeholders'
import { EditorFooter, QuestionBar } from './editing/editor-bars'
import { FileSession, type SessionSettings } from './editing/file-session'
import { fileNameOf, isEditableType } from './file-types'
import { FileView } from './file-view'
import { AddToConversation } from './selection/add-to-conversation'
import { findTextLineRange } from './selection/line-range'
import { type Passage, readPagePassage } from './selection/passage'
import { ViewFailure } from './view-failure'
import type { MarkdownHandle, MarkdownViewProps } from './view-props'

export type FileEditorHandle = Pick<FileSession, 'flushSave' | 'getCurrentContent' | 'runDelete'>

interface HostProps extends Pick<MarkdownViewProps, 'onHeadingsChange'> {
  /** Without it, no passage can be added to the conversation. */
  filePath?: string
  title?: ReactNode
  subtitle?: ReactNode
  actionNode?: ReactNode
  /** Each change to a value other than 0 reloads the file. */
  externalRefreshTrigger?: number
  ref?: Ref<FileEditorHandle>
}

type Defaulted = 'readOnly' | 'autoSaveDelay'

const failureHints = { missing: '文件不存在，可能已被删除或移动', unreadable: '请检查文件是否可以访问' }

/** Shows a file in a view that fits its type, and saves edits. The host supplies reading and writing. */
export function UnifiedFileEditor({
  autoSaveDelay = 2000,
  ...props
}: HostProps & Omit<SessionSettings, Defaulted> & Partial<Pick<SessionSettings, Defaulted>>) {
  const fileType = props.fileType.toLowerCase()
  const readOnly = props.readOnly || !isEditableType(fileType)
  const key = JSON.stringify([props.fileKey, props.scene, props.brandId, props.maxLength, fileType, readOnly])
  return (
    <OpenFile key={key} {...props} fileType={fileType} readOnly={readOnly} autoSaveDelay={autoSaveDelay} />
  )
}

function OpenFile({
  filePath,
  title,
  subtitle,
  actionNode,
  externalRefreshTrigger,
  onHeadingsChange,
  ref,
  ...settings
}: HostProps & SessionSettings) {
  const { fileType, readOnly, brandId, maxLength } = settings
  const [session] = useState(() => new FileSession(settings))
  useEffect(() => session.configure(settings))
  useEffect(() => session.open(), [session])
  useEffect(() => {
    if (externalRefreshTrigger) void session.reload()
  }, [session, externalRefreshTrigger])
  useImperativeHandle(ref, () => session, [session])

  const shown = useStore(session.store, state => state.shown)
  const revision = useStore(session.store, state => state.revision)
  const loadFailure = useStore(session.store, state => state.loadFailure)

  const area = useRef<HTMLDivElement>(null)
  const markdown = useRef<MarkdownHandle>(null)
  const [passage, setPassage] = useState<Passage>()
  // The code view reports its selection itself.
  const followsPageSelection = !!filePath && !readOnly && fileType === 'md'
  useEffect(() => {
    if (!followsPageSelection) return
    const listeners = new AbortController()
    const { signal } = listeners
    const update = () => setPassage(readPagePassage(area.current!))
    document.addEventListener('selectionchange', update, { signal })
    area.current!.addEventListener('scroll', update, { signal, capture: true })
    return () => listeners.abort()
  }, [followsPageSelection])

  function findLines({ text, startLine, endLine, domStartOffset }: Passage) {
    if (startLine && endLine) return { startLine, endLine }
    return (
      markdown.current?.getSelectionLineRange() ??
      findTextLineRange(session.getCurrentContent() ?? '', text, domStartOffset, fileType === 'md')
    )
  }

  function saveOnShortcut(event: KeyboardEvent) {
    if (!(event.ctrlKey || event.metaKey) || event.key !== 's') return
    event.preventDefault()
    void session.flushSave()
  }

  return (
    <div className="flex size-full min-h-0 flex-col">
      {(title || subtitle || actionNode) && (
        <PanelHeader title={title} actions={actionNode}>
          <span className="truncate text-caption text-muted-foreground">{subtitle}</span>
        </PanelHeader>
      )}
      <QuestionBar session={session} />
      <div ref={area} className="relative isolate min-h-0 flex-1" onKeyDownCapture={saveOnShortcut}>
        {shown ? (
          <FileView
            revision={revision}
            fileType={fileType}
            readOnly={readOnly}
            brandId={brandId}
            filePath={filePath}
            onHeadingsChange={onHeadingsChange}
            file={shown}
            fileName={fileNameOf(filePath ?? '')}
            editorRef={markdown}
            onChange={session.change}
            onFocus={session.focus}
            onBlur={session.blur}
            onSelectionChange={setPassage}
          />
        ) : loadFailure ? (
          <ViewFailure
            title="无法读取此文件"
            hint={failureHints[loadFailure]}
            onRetry={() => session.load()}
          />
        ) : (
          <Waiting text="正在加载内容..." />
        )}
        {passage && filePath && (
          <AddToConversation
            passage={passage}
            filePath={filePath}
            findLines={findLines}
            track={session.track}
            onAdded={() => setPassage(undefined)}
          />
        )}
      </div>
      {!readOnly && shown && (
        <EditorFooter
          session={session}
          maxLength={maxLength}
          isGenerated={!!filePath?.includes('/knowledge/content/')}
        />
      )}
    </div>
  )
}
