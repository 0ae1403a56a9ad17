const MIB = 1024 * 1024

export const LIMITS = {
  /** The maximum size in bytes of a file imported into the knowledge base. */
  MAX_FILE_SIZE: 20 * MIB,
  /** The maximum size in bytes of a brand's logo. */
  MAX_LOGO_SIZE: 3 * MIB,
  /** The maximum number of characters that can be typed as a brand's name. */
  MAX_BRAND_NAME_LENGTH: 50,
  MAX_TASK_NAME_LENGTH: 200,
  MAX_TASK_DESCRIPTION_LENGTH: 500,
} as const
