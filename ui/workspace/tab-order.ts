/** The right panel's tabs in the order that they have until the user changes it. */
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

/** The user's own order. One that lacks a tab, as an earlier version may have left it, gives the default. */
export function loadTabOrder(): TabId[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(TAB_ORDER_STORAGE_KEY) ?? '')
    if (Array.isArray(stored) && DEFAULT_TAB_ORDER.every(tab => stored.includes(tab)))
      return [...new Set<TabId>(stored)].filter(tab => DEFAULT_TAB_ORDER.includes(tab))
  } catch {}
  return [...DEFAULT_TAB_ORDER]
}

export function saveTabOrder(order: TabId[]) {
  try {
    localStorage.setItem(TAB_ORDER_STORAGE_KEY, JSON.stringify(order))
  } catch {}
}
