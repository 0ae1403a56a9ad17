export const NEGATIVE = 0
export const NEUTRAL = 1
export const POSITIVE = 2
export type Emotion = typeof NEGATIVE | typeof NEUTRAL | typeof POSITIVE
/** Keywords are never neutral. */
export type KeywordEmotion = typeof NEGATIVE | typeof POSITIVE

/** `name` is used in replies, text keys and usage events. Solid badges keep the light theme's colour in both themes. */
export const EMOTIONS = {
  [POSITIVE]: { name: 'positive', color: 'var(--color-chart-3)', badge: 'bg-[#1b7440]' },
  [NEUTRAL]: { name: 'neutral', color: 'var(--color-muted-foreground)', badge: 'bg-[#0b6699]' },
  [NEGATIVE]: { name: 'negative', color: 'var(--color-chart-2)', badge: 'bg-[#b5221b]' },
} as const

/** The order of tabs and of stacked bars. */
export const EMOTION_ORDER = [POSITIVE, NEUTRAL, NEGATIVE] as const
