/** The width and height are in device pixels. */
export function startVirtualDisplay(screen?: {
  width?: number
  height?: number
  scale?: number
}): Promise<{ display: string; stop(): void }>
