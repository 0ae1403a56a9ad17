import { create } from 'zustand'
import { remember } from '../kit/remember'

const STORAGE_KEY = 'velmora_auto_select_brand_industry'

interface MediaDeliverySettings {
  /** The media workbench opens with the brand's industries selected. */
  autoSelectBrandIndustry: boolean
  setAutoSelectBrandIndustry(enabled: boolean): void
}

export const useMediaDeliverySettingsStore = create<MediaDeliverySettings>()(set => ({
  autoSelectBrandIndustry: localStorage.getItem(STORAGE_KEY) === 'true',
  setAutoSelectBrandIndustry(enabled) {
    set({ autoSelectBrandIndustry: enabled })
    remember(STORAGE_KEY, String(enabled))
  },
}))
