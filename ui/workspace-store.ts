import { create } from 'zustand'
import type { BrowserOccupancyInfo } from '../common/browser-status'
import type { KnowledgePath } from '../common/knowledge-path'
import type { Brand } from '../common/schemas/brands'
import { desktopAPI, isDesktopMode } from './bridge'
import type { WindowBrowserState } from './browser/browser-state'
import { type FilterFields, initialFilterFields } from './insights/filter-fields'
import { initialSearchFields, type SearchFields } from './knowledge/search/search-fields'
import { readBrandLink } from './workspace/brand-link'
import { loadTabOrder, saveTabOrder, type TabId } from './workspace/tab-order'

/** A file, folder or passage that is attached to the next chat message. */
interface AttachedTag {
  id: string
  name: string
  /** The path relative to the brand's folder, with each segment encoded and the line range after "#". */
  path: string
  /** The text that represents the tag in the sent message. */
  content: string
  isDirectory?: boolean
}

/** A chip that other screens insert into the chat's composer. */
export interface ComposerChip {
  name: string
  path: string
  kind: 'file' | 'dir' | 'text'
  content?: string
  extension?: string
}

/** A request to navigate to the list of published articles. */
export interface PublishTrackingNav {
  searchKeyword: string
  highlightRecordId?: string
  source: string
}

/** Each field has a setter that only replaces its value: `activeTab` has `setActiveTab`. */
interface Fields extends FilterFields, SearchFields {
  /** The tag that is currently shown in a dialog. */
  viewingTag: AttachedTag | null
  /** The lines that the editor should scroll to, such as "L12-20". The editor clears this after scrolling. */
  editorScrollTarget: string | null
  activeTab: TabId
  isSidebarCollapsed: boolean
  isRightPanelOpen: boolean
  isRightPanelMaximized: boolean

  browserState: WindowBrowserState
  browserUrl: string
  /** Why automation asks the user to take the page over. */
  browserTakeoverReason: string | null
  /** Identifies the takeover request; each request has a new id. */
  browserTakeoverId: string | null
  browserTakeoverDialogDismissed: boolean
  browserOccupancy: BrowserOccupancyInfo | null

  /** The open file or folder of the knowledge base. */
  knowledgeItemId: KnowledgePath | null
  knowledgeViewMode: 'list' | 'editor' | 'search'
  /** The local file that is currently shown in a dialog. */
  viewingLocalFilePath: string | null

  currentBrand: Brand | null
  /** The scheduled task that a link in the conversation leads to. */
  highlightedTaskId: string | null

  /** Text to put back into the composer because its conversation could not be created. */
  composerInitialMessage: string | null
  /** Registered by the composer while it is mounted. */
  insertChipToComposer: ((chip: ComposerChip) => void) | null
  /**
   * Registered by the composer while it is mounted. After `afterKey`, the second press of an Enter key that has ended
   * something else does not send the draft.
   */
  focusComposer: ((options?: { afterKey: boolean }) => void) | null
}

type Setters = { [Name in keyof Fields & string as `set${Capitalize<Name>}`]: (value: Fields[Name]) => void }

interface WorkspaceStore extends Fields, Setters {
  attachedTags: AttachedTag[]
  addAttachedTag(tag: Omit<AttachedTag, 'id'>): void
  removeAttachedTag(id: string): void
  clearAttachedTags(): void

  tabOrder: TabId[]
  /** Sets the tab order and saves it across reloads. */
  setTabOrder(order: TabId[]): void

  /** Incremented for every link to a knowledge item, so that opening the same item again shows it again. */
  knowledgeNavigationNonce: number
  /** Opens the target of a link inside the brand. Returns false when the caller has to show it another way. */
  navigateToPath(link: string): boolean

  publishTrackingNav: PublishTrackingNav | null
  triggerPublishTrackingNav(nav: PublishTrackingNav): void
  consumePublishTrackingNav(): void
}

const initialFields = (): Fields => ({
  ...initialFilterFields(),
  ...initialSearchFields(),
  viewingTag: null,
  editorScrollTarget: null,
  activeTab: 'knowledge',
  isSidebarCollapsed: false,
  isRightPanelOpen: true,
  isRightPanelMaximized: false,
  browserState: 'idle',
  browserUrl: '',
  browserTakeoverReason: null,
  browserTakeoverId: null,
  browserTakeoverDialogDismissed: false,
  browserOccupancy: null,
  knowledgeItemId: null,
  knowledgeViewMode: 'list',
  viewingLocalFilePath: null,
  currentBrand: null,
  highlightedTaskId: null,
  composerInitialMessage: null,
  insertChipToComposer: null,
  focusComposer: null,
})

/** The state shared by the screens of a brand's workspace. It lives as long as the page. */
export const useWorkspaceStore = create<WorkspaceStore>()((set, get) => {
  const fields = initialFields()
  const setters = Object.keys(fields).map(name => [
    `set${name[0].toUpperCase()}${name.slice(1)}`,
    (value: unknown) => set({ [name]: value }),
  ])

  /** Corrects the view mode afterwards, because a name alone does not always show whether it is a file or a folder. */
  async function correctViewMode(item: KnowledgePath, isFile: boolean, nonce: number) {
    const brandId = get().currentBrand?.id
    if (!brandId || !isDesktopMode()) return
    try {
      const path = ['', 'brands', brandId, ...item.split('/').map(encodeURIComponent)].join('/')
      const { data } = await desktopAPI.localfiles.readInfo(path)
      if (!data || get().knowledgeNavigationNonce !== nonce) return
      if (data.isDirectory) set({ knowledgeViewMode: 'list' })
      else if (!isFile) set({ knowledgeViewMode: 'editor' })
    } catch (error) {
      console.error('Failed to read file info in navigateToPath:', error)
    }
  }

  return {
    ...fields,
    ...(Object.fromEntries(setters) as Setters),

    attachedTags: [],
    addAttachedTag: tag =>
      set(({ attachedTags }) => ({ attachedTags: [...attachedTags, { ...tag, id: crypto.randomUUID() }] })),
    removeAttachedTag: id =>
      set(({ attachedTags }) => ({ attachedTags: attachedTags.filter(tag => tag.id !== id) })),
    clearAttachedTags: () => set({ attachedTags: [] }),

    tabOrder: loadTabOrder(),
    setTabOrder(tabOrder) {
      saveTabOrder(tabOrder)
      set({ tabOrder })
    },

    knowledgeNavigationNonce: 0,
    navigateToPath(link) {
      const { lines, knowledgeItem, isFile = false, folder } = readBrandLink(link)
      const panel = { isSidebarCollapsed: false, isRightPanelOpen: true }
      if (knowledgeItem === undefined) {
        set({ editorScrollTarget: lines, ...(folder === 'cron' && { activeTab: 'cron', ...panel }) })
        return false
      }
      const nonce = get().knowledgeNavigationNonce + 1
      set({
        editorScrollTarget: lines,
        activeTab: 'knowledge',
        knowledgeItemId: knowledgeItem,
        knowledgeViewMode: isFile ? 'editor' : 'list',
        knowledgeNavigationNonce: nonce,
        ...panel,
      })
      void correctViewMode(knowledgeItem, isFile, nonce)
      return true
    },

    publishTrackingNav: null,
    triggerPublishTrackingNav: publishTrackingNav => set({ publishTrackingNav }),
    consumePublishTrackingNav: () => set({ publishTrackingNav: null }),
  }
})
