import { remember } from '../kit/remember'

/** The default order of the right panel's tabs. */
export const DEFAULT_TAB_ORDER = [
  'knowledge',
  'insight',
  'preference',
  'emotion',
  'brand-config',
  'cron',
  'browser',
] as const

export type TabId = (typeof DEFAULT_TAB_ORDER)[number]

export const TAB_ORDER_STORAGE_KEY = 'velmora_right_panel_tab_order'

/** Loads the user's tab order. Returns the default if the stored one lacks a tab, as it may after an update. */
export function loadTabOrder(): TabId[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(TAB_ORDER_STORAGE_KEY) ?? '')
    if (Array.isArray(stored) && DEFAULT_TAB_ORDER.every(tab => stored.includes(tab)))
      return [...new Set<TabId>(stored)].filter(tab => DEFAULT_TAB_ORDER.includes(tab))
  } catch {}
  return [...DEFAULT_TAB_ORDER]
}

export const saveTabOrder = (order: TabId[]) => remember(TAB_ORDER_STORAGE_KEY, JSON.stringify(order))
