import { LIMITS } from '../../common/limits'

/** The most characters that can be typed into each field. */
export const MAX_LENGTH = {
  BRAND_NAME: LIMITS.MAX_BRAND_NAME_LENGTH,
  INDUSTRY: 100,
  BRAND_WEBSITE: 200,
  BRAND_DESCRIPTION: 2000,
  PRODUCT_NAME: 50,
  PRODUCT_DESCRIPTION: 2000,
  KEYWORD: 64,
  ALIAS: 64,
  COMPETITOR_NAME: 50,
  COMPETITOR_ALIAS: 128,
  QUESTION_CONTENT: 500,
} as const

export const MAX_COUNT = { PRODUCT: 5, COMPETITOR: 5 } as const
