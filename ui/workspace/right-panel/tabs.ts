import { Clock, FileText, Globe, Heart, type LucideIcon, Radio, Settings, Sparkles } from 'lucide-react'
import type { ComponentType } from 'react'
import { text } from '../../texts'
import type { TabId } from '../tab-order'

const t = text('workspace')

/** What the panel passes to every page. A page declares only the props that it uses. */
export interface TabPageProps {
  brandId: string
  /** Opens a conversation in which the agent creates a scheduled task. */
  onCreateTaskClick(): void
}

interface TabConfig {
  label: string
  icon: LucideIcon
  /** The marker by which the first-run tour finds the tab. */
  tourTarget?: string
  /** Imports the page when the tab is first shown. */
  load?: () => Promise<ComponentType<TabPageProps>>
}

export const TAB_CONFIG: Record<TabId, TabConfig> = {
  knowledge: {
    label: t('tabs.knowledge'),
    icon: FileText,
    tourTarget: 'tab-knowledge',
    load: async () => (await import('../../knowledge/knowledge-base-manager')).KnowledgeBaseManager,
  },
  insight: {
    label: t('tabs.insight'),
    icon: Sparkles,
    tourTarget: 'tab-insight',
    load: async () => (await import('../../insights/brand/brand-insight')).BrandInsight,
  },
  preference: {
    label: t('tabs.preference'),
    icon: Radio,
    tourTarget: 'tab-insight',
    load: async () => (await import('../../insights/sources/preference-insight')).PreferenceInsight,
  },
  emotion: {
    label: t('tabs.emotion'),
    icon: Heart,
    tourTarget: 'tab-insight',
    load: async () => (await import('../../insights/emotion/emotion-analysis')).EmotionAnalysis,
  },
  'brand-config': {
    label: t('tabs.brandConfig'),
    icon: Settings,
    tourTarget: 'tab-brand-config',
    load: async () => (await import('../../brand-config/brand-config')).BrandConfig,
  },
  cron: {
    label: t('tabs.cron'),
    icon: Clock,
    tourTarget: 'tab-cron',
    load: async () => (await import('../../scheduled-tasks/cron-panel')).CronPanel,
  },
  browser: {
    label: t('tabs.browser'),
    icon: Globe,
    load: async () => (await import('../../browser/browser-tab')).BrowserTab,
  },
}

export const TAB_PANEL_ID = 'right-panel-page'
export const tabElementId = (tab: TabId) => `right-panel-tab-${tab}`
