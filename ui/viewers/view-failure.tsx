import { RefreshCw } from 'lucide-react'
import { Button } from '../kit/button'
import { ErrorState } from '../kit/placeholders'

/** Covers the content area and says what failed. */
export const ViewFailure = ({ title, hint, onRetry }: { title: string; hint?: string; onRetry?(): void }) => (
  <div className="absolute inset-0 grid place-items-center bg-card">
    <ErrorState
      title={title}
      hint={hint}
      action={
        onRetry && (
          <Button variant="outline" size="sm" onClick={() => onRetry()}>
            <RefreshCw />
            重试
          </Button>
        )
      }
    />
  </div>
)
