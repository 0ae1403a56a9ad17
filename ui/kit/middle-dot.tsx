/** " · " between two short facts: Chinese fonts draw the character as wide as a letter. */
export const MiddleDot = () => (
  <span className="mx-1.75 inline-block size-0.75 rounded-full bg-current align-middle text-[0px] opacity-70">
    {' '}
    ·{' '}
  </span>
)
