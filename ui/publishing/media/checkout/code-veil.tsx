import type { ReactNode } from 'react'
import { Spinner } from '../../../kit/spinner'
import { text } from '../../../texts'

const t = text('workspace')
const SIZE = 25
const CORNERS = [
  [0, 0],
  [SIZE - 7, 0],
  [0, SIZE - 7],
]

/** Draws the three corner marks of a payment code and scatters modules that encode nothing between them. */
function isDark(x: number, y: number) {
  const ring = Math.min(
    ...CORNERS.map(([left, top]) => Math.max(Math.abs(x - left - 3), Math.abs(y - top - 3))),
  )
  return ring <= 4 ? ring !== 2 && ring !== 4 : (x * x * 7 + y * y * 13 + x * y * 5 + x) % 11 < 5
}

const PLACEHOLDER_PATH = Array.from({ length: SIZE * SIZE }, (_, i) => [i % SIZE, Math.floor(i / SIZE)])
  .filter(([x, y]) => isDark(x, y))
  .map(([x, y]) => `M${x} ${y}h1v1h-1z`)
  .join('')

/** A placeholder that is shown while there is no payment code to scan. */
export const CodeVeil = ({ children }: { children: ReactNode }) => (
  <div className="absolute inset-0 grid place-items-center bg-card *:col-start-1 *:row-start-1">
    <svg aria-hidden="true" viewBox={`0 0 ${SIZE} ${SIZE}`} className="size-45 fill-elevated/70">
      <path d={PLACEHOLDER_PATH} />
    </svg>
    <div className="flex flex-col items-center gap-2.5 px-4 text-center text-body-sm">{children}</div>
  </div>
)

export const LoadingVeil = () => (
  <CodeVeil>
    <Spinner className="size-5 text-primary" />
    {t('mediaDelivery.checkout.qrCodeLoading')}
  </CodeVeil>
)
