import { ChevronLeft, ChevronRight, X } from 'lucide-react'
import * as Dialog from 'radix-ui/dialog'
import { useLayoutEffect, useRef, useState } from 'react'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { text } from '../../texts'
import { useWorkspaceStore } from '../../workspace-store'
import { computePopoverPosition, type Placement, type Rect } from './popover-position'
import { ONBOARDING_STEPS, type OnboardingStep } from './steps'
import { useTargetRect } from './use-target-rect'

const t = text('workspace')

const SPOTLIGHT_MARGIN = 4
const ARROW_INSET = 20

/** Dims the window, leaves a cut-out around the step's elements and shows the step's card beside them. */
export function OnboardingPopover({
  stepIndex,
  onGoTo,
  onSkip,
}: {
  stepIndex: number
  onGoTo(index: number): void
  onSkip(): void
}) {
  const step = ONBOARDING_STEPS[stepIndex]
  const { target: marker, placement }: OnboardingStep = step
  const target = useTargetRect(marker)
  const { setCard, position } = useCardPosition(target, placement)
  const nextButton = useRef<HTMLButtonElement>(null)
  const isLast = stepIndex === ONBOARDING_STEPS.length - 1

  return (
    <Dialog.Root open onOpenChange={onSkip}>
      <Dialog.Portal>
        <Dialog.Overlay className="motion-backdrop window-no-drag fixed inset-0 z-50 overflow-hidden bg-black/40">
          {target && <Spotlight {...target} />}
        </Dialog.Overlay>
        <Dialog.Content
          ref={setCard}
          onInteractOutside={event => event.preventDefault()}
          onOpenAutoFocus={event => {
            event.preventDefault()
            nextButton.current!.focus()
          }}
          onCloseAutoFocus={() => useWorkspaceStore.getState().focusComposer?.()}
          style={position && { top: position.top, left: position.left }}
          className="motion-dialog fixed z-50 w-80 rounded-dialog bg-popover p-4 shadow-dialog outline-none max-sm:w-70"
        >
          {target && position && <Arrow target={target} {...position} />}
          <div className="flex items-center gap-1">
            {ONBOARDING_STEPS.map(({ i18nKey }, index) => (
              <span
                key={i18nKey}
                className={cn(
                  'h-1.5 rounded-full',
                  index === stepIndex ? 'w-4' : 'w-1.5',
                  index <= stepIndex ? 'bg-primary' : 'bg-border-strong/40',
                )}
              />
            ))}
            <span className="ml-2 flex-1 text-caption text-muted-foreground">
              {stepIndex + 1} / {ONBOARDING_STEPS.length}
            </span>
            <Button variant="ghost" size="icon-xs" aria-label={t('onboarding.skip')} onClick={onSkip}>
              <X className="size-3.5" />
            </Button>
          </div>
          <div aria-live="polite">
            <Dialog.Title className="mt-2 text-heading">{t(`onboarding.${step.i18nKey}.title`)}</Dialog.Title>
            <Dialog.Description className="mt-1 text-body-sm whitespace-pre-line text-secondary-foreground">
              {t(`onboarding.${step.i18nKey}.description`)}
            </Dialog.Description>
          </div>
          <div className="mt-4 flex items-center gap-1">
            <Button
              variant="ghost"
              size="sm"
              className="mr-auto -ml-2 gap-0.5 px-1.5"
              disabled={stepIndex === 0}
              onClick={() => onGoTo(stepIndex - 1)}
            >
              <ChevronLeft />
              {t('onboarding.prev')}
            </Button>
            <Button variant="ghost" size="sm" onClick={onSkip}>
              {t('onboarding.skip')}
            </Button>
            <Button ref={nextButton} size="sm" className="gap-0.5" onClick={() => onGoTo(stepIndex + 1)}>
              {t(isLast ? 'onboarding.start' : 'onboarding.next')}
              {!isLast && <ChevronRight className="-mr-1" />}
            </Button>
          </div>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  )
}

function useCardPosition(target: Rect | undefined, placement: Placement) {
  const [card, setCard] = useState<HTMLElement | null>(null)
  const [position, setPosition] = useState<ReturnType<typeof computePopoverPosition>>()
  useLayoutEffect(() => {
    if (!card) return
    const place = () => {
      const size = { width: card.offsetWidth, height: card.offsetHeight }
      setPosition(computePopoverPosition(target, size, placement, { width: innerWidth, height: innerHeight }))
    }
    place()
    const observer = new ResizeObserver(place)
    observer.observe(card)
    observer.observe(document.documentElement)
    return () => observer.disconnect()
  }, [card, target, placement])
  return { setCard, position }
}

const Spotlight = ({ left, top, right, bottom }: Rect) => (
  <div
    data-slot="spotlight"
    className="absolute rounded-control shadow-[0_0_0_9999px_rgb(0_0_0/0.4)]"
    style={{
      left: left - SPOTLIGHT_MARGIN,
      top: top - SPOTLIGHT_MARGIN,
      width: right - left + 2 * SPOTLIGHT_MARGIN,
      height: bottom - top + 2 * SPOTLIGHT_MARGIN,
    }}
  />
)

/** Points at the middle of the target, also when the window's edge has pushed the card aside. */
function Arrow({
  target,
  top,
  left,
  adjustedPlacement,
}: { target: Rect } & ReturnType<typeof computePopoverPosition>) {
  if (adjustedPlacement === 'floating') return null
  const along = (offset: number) => `clamp(${ARROW_INSET}px, ${offset}px, 100% - ${ARROW_INSET}px)`
  const x = along((target.left + target.right) / 2 - left)
  const y = along((target.top + target.bottom) / 2 - top)
  const places = {
    top: { left: x, top: '100%' },
    bottom: { left: x, top: 0 },
    left: { left: '100%', top: y },
    right: { left: 0, top: y },
  }
  return (
    <span className="absolute size-3 -translate-1/2 rotate-45 bg-popover" style={places[adjustedPlacement]} />
  )
}
