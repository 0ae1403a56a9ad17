import { type ClassValue, clsx } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

/** Registers the design's own names, so that `text-body` is treated as a size and not as a colour. */
const merge = extendTailwindMerge({
  extend: {
    theme: {
      text: [
        'display',
        'display-sm',
        'heading',
        'body',
        'body-sm',
        'caption',
        'count',
        'document',
        'brand-amount',
        'brand-h1',
        'brand-h2',
        'brand-h3',
        'brand-base',
        'brand-sm',
      ],
      radius: ['chip', 'control', 'card', 'sheet', 'dialog'],
      shadow: ['button', 'glow', 'menu', 'dialog'],
      ease: ['enter', 'exit'],
    },
  },
})

/** Joins class names. When two utilities set the same property, the later one wins. */
export const cn = (...classes: ClassValue[]) => merge(clsx(classes))
