const icon = (colour: string, path: string) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32"><rect width="32" height="32" rx="8" fill="${colour}"/><path d="${path}" fill="none" stroke="#fff" stroke-width="2.4" stroke-linecap="round" stroke-linejoin="round"/></svg>`,
  )}`

/** The content platforms that the local service hosts. Each has its own host name, and so its own logins. */
export const practiceContentPlatforms = [
  {
    code: 'practice-content',
    name: '练习内容平台',
    host: 'content.localhost',
    icon: icon('#1b7440', 'M9 10h14M9 16h14M9 22h8'),
    needsReview: false,
    maxCovers: 3,
  },
  {
    code: 'practice-review',
    name: '练习内容平台（审核）',
    host: 'reviewed-content.localhost',
    icon: icon('#8f5200', 'M9 10h14M9 16h6M13 21l3 3 7-8'),
    needsReview: true,
    maxCovers: 1,
  },
]

export type PracticeContentPlatform = (typeof practiceContentPlatforms)[number]
