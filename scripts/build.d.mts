import type { InlineConfig } from 'vite'

export const uiConfig: InlineConfig
export function nodeProcess(entry: string, outDir: string, file: string): InlineConfig
