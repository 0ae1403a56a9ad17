import type { Plugin } from 'vite'

export const root: string
export function pageScripts(): Plugin
