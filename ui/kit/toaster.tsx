import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react'
import type { CSSProperties } from 'react'
import { Toaster as Base, type ToasterProps } from 'sonner'
import { buttonVariants } from './button'
import { cn } from './cn'
import { Spinner } from './spinner'

/** Renders all toasts of the page. */
export const Toaster = (props: ToasterProps) => (
  <Base
    position="top-center"
    offset={{ top: 'var(--toast-top)' }}
    expand
    containerAriaLabel="通知"
    gap={8}
    style={{ '--width': '384px' } as CSSProperties}
    icons={{
      success: <CircleCheck className="size-4 text-success" />,
      error: <CircleAlert className="size-4 text-destructive" />,
      warning: <TriangleAlert className="size-4 text-warning" />,
      info: <Info className="size-4 text-info" />,
      loading: <Spinner className="size-4 text-primary" />,
      close: <X className="size-4" />,
    }}
    toastOptions={{
      closeButtonAriaLabel: '关闭通知',
      unstyled: true,
      classNames: {
        toast:
          'pointer-events-auto inset-x-0 mx-auto flex w-fit max-w-full font-sans items-center gap-2.5 rounded-card border border-border bg-popover px-3 py-2.5 text-foreground shadow-menu',
        icon: 'relative size-4 shrink-0',
        content: 'min-w-0 flex-1',
        title: 'text-body wrap-anywhere',
        description: 'text-caption text-muted-foreground wrap-anywhere',
        actionButton: buttonVariants({ variant: 'outline', size: 'xs' }),
        closeButton: cn(
          buttonVariants({ variant: 'ghost', size: 'icon-xs' }),
          'order-last bg-transparent! hover:bg-surface!',
        ),
        cancelButton: buttonVariants({ variant: 'ghost', size: 'xs' }),
      },
    }}
    {...props}
  />
)
