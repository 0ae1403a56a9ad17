const MIB = 1024 * 1024

export const LIMITS = {
  /** Bytes of a file that is imported into the knowledge base. */
  MAX_FILE_SIZE: 20 * MIB,
  /** Bytes of a brand's logo. */
  MAX_LOGO_SIZE: 3 * MIB,
  /** Characters of a brand's name when it is typed. */
  MAX_BRAND_NAME_LENGTH: 50,
} as const
