import { type ClassValue, clsx } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

/** The design's names, so that `text-body` counts as a size and not as a colour. */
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

/** Joins class names; of two utilities that set the same property the later one stays. */
export const cn = (...classes: ClassValue[]) => merge(clsx(classes))
