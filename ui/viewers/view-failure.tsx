import { ErrorState } from '../kit/placeholders'

/** Covers the content area and says what failed. */
export const ViewFailure = ({ title, hint, onRetry }: { title: string; hint?: string; onRetry?(): void }) => (
  <div className="absolute inset-0 grid place-items-center bg-card">
    <ErrorState title={title} hint={hint} retryLabel="重试" onRetry={onRetry} />
  </div>
)
