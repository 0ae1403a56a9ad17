import { type PointerEvent, type ReactNode, useState } from 'react'
import type { Point, Size } from './geometry'

/** The edges of the area inside the axes. */
export type PlotArea = Record<'left' | 'right' | 'top' | 'bottom', number>

export const VALUE_AXIS_WIDTH = 44
const TOOLTIP_GAP = 12

/** The drawing surface of a chart. It shows a tooltip for the row of data under the pointer. */
export function Plot({
  size: { width, height },
  area,
  rowAt,
  tooltipOf,
  markerOf,
  children,
}: {
  size: Size
  area: PlotArea
  rowAt: (pointer: Point) => number
  tooltipOf: (row: number) => ReactNode
  /** Draws on top of the chart to mark the hovered row. */
  markerOf?: (row: number) => ReactNode
  children: ReactNode
}) {
  const [pointer, setPointer] = useState<Point>()
  function follow({ clientX, clientY, currentTarget }: PointerEvent) {
    const { left, top } = currentTarget.getBoundingClientRect()
    setPointer({ x: clientX - left, y: clientY - top })
  }
  const isInside = ({ x, y }: Point) => x >= area.left && x < area.right && y >= area.top && y < area.bottom
  const hovered = pointer && isInside(pointer) && { ...pointer, row: rowAt(pointer) }
  return (
    <>
      <svg
        aria-hidden
        className="size-full overflow-visible fill-muted-foreground text-caption"
        onPointerMove={follow}
        onPointerLeave={() => setPointer(undefined)}
      >
        {children}
        {hovered && markerOf?.(hovered.row)}
      </svg>
      {hovered && (
        <div
          role="tooltip"
          className="pointer-events-none absolute z-10"
          // It lies on the roomier side of the pointer and never leaves the chart's height.
          style={{
            ...(hovered.x < width / 2
              ? { left: hovered.x + TOOLTIP_GAP }
              : { right: width - hovered.x + TOOLTIP_GAP }),
            top: hovered.y,
            translate: `0 ${(-100 * hovered.y) / height}%`,
          }}
        >
          {tooltipOf(hovered.row)}
        </div>
      )}
    </>
  )
}

export const GridLine = (ends: Record<'x1' | 'x2' | 'y1' | 'y2', number>) => (
  <line {...ends} strokeDasharray="3 3" className="stroke-border" />
)

/** Horizontal grid lines with their values on the left. */
export const ValueAxis = ({
  area,
  ticks,
  yOf,
  format,
}: {
  area: PlotArea
  ticks: number[]
  yOf: (value: number) => number
  format: (value: number) => string
}) =>
  ticks.map(value => (
    <g key={value}>
      <GridLine x1={area.left} x2={area.right} y1={yOf(value)} y2={yOf(value)} />
      <text x={area.left - 8} y={yOf(value)} dy={4} textAnchor="end">
        {format(value)}
      </text>
    </g>
  ))
