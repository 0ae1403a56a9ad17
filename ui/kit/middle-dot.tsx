/** A " · " separator between two short facts. Chinese fonts would draw the dot at full width. */
export const MiddleDot = () => (
  <span className="mx-1.75 inline-block size-0.75 rounded-full bg-current align-middle text-[0px] opacity-70">
    {' '}
    ·{' '}
  </span>
)
