import { useState } from 'react'
import { remember } from '../../kit/remember'
import type { PublishKnowledgeFile } from '../prepare-article'
import { toggled } from '../toggled'
import { trackPublishing } from './track-publishing'

const STORAGE_KEY = 'publish_hidden_platforms'

function readHidden(): string[] {
  try {
    const stored = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]')
    return Array.isArray(stored) ? stored : []
  } catch {
    return []
  }
}

/** The platforms that the user has hidden, and the edit mode in which that is changed. */
export function useHiddenPlatforms(file: PublishKnowledgeFile, codes: string[]) {
  const [hidden, setHidden] = useState(readHidden)
  const [editing, setEditing] = useState(false)
  const track = (action: string, properties: Record<string, unknown>) =>
    trackPublishing('workspace_knowledge_publish_platform_manage', file, action, properties)
  const counts = { total_count: codes.length, hidden_count: hidden.length }

  return {
    hidden,
    editing,
    startEditing() {
      track('edit_enter', { total_count: codes.length })
      setEditing(true)
    },
    toggle(code: string) {
      track('visibility_toggle', { platform_code: code, visible: !hidden.includes(code) })
      setHidden(toggled(hidden, code))
    },
    toggleAll() {
      track('edit_select_all', { enabled: !hidden.length, total_count: codes.length })
      setHidden(hidden.length ? [] : codes)
    },
    save() {
      track('edit_done', counts)
      setEditing(false)
      remember(STORAGE_KEY, JSON.stringify(hidden))
    },
    discard() {
      track('edit_cancel', counts)
      setEditing(false)
      setHidden(readHidden())
    },
  }
}
