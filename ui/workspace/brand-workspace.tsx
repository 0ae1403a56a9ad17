import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { Navigate, useParams } from 'react-router'
import { uuidForm } from '../../common/uuid'
import { BrandLogo } from '../brands/brand-logo'
import { pageSettings } from '../bridge'
import { WebviewLayers } from '../browser/webview-layers'
import { Button } from '../kit/button'
import { cn } from '../kit/cn'
import { ErrorState, Skeleton } from '../kit/placeholders'
import { SignedInAccount } from '../sign-in/signed-in-account'
import { PaneLayout } from './panes/pane-layout'
import { RightPanel } from './right-panel/right-panel'
import { useBrand } from './use-brand'

/** The page of one brand. */
export function BrandWorkspace() {
  const { brandId = '' } = useParams()
  if (!uuidForm.test(brandId)) return <Navigate to="/" replace />
  return (
    <>
      <WebviewLayers />
      <Workspace key={brandId} brandId={brandId} />
    </>
  )
}

function Workspace({ brandId }: { brandId: string }) {
  const { brand, logo, error, reload } = useBrand(brandId)
  const [isLeftOpen, setIsLeftOpen] = useState(true)
  if (error?.code === 'not_found') return <Navigate to="/" replace />
  return (
    <PaneLayout
      isLeftOpen={isLeftOpen}
      onCollapseLeft={() => setIsLeftOpen(false)}
      left={
        <nav
          className={cn(
            'flex h-full flex-col',
            // The window's own buttons lie over the page there.
            pageSettings.platform === 'darwin' && 'pt-9',
          )}
        >
          <h1 className="flex h-12 items-center gap-2.5 px-2.5">
            {brand ? (
              <>
                {logo === undefined ? (
                  <Skeleton className="size-8 rounded-control" />
                ) : (
                  <BrandLogo name={brand.name} logo={logo} />
                )}
                <span title={brand.name} className="min-w-0 truncate text-heading">
                  {brand.name}
                </span>
              </>
            ) : (
              <>
                <Skeleton className="size-8 rounded-control" />
                <Skeleton className="w-24" />
              </>
            )}
          </h1>
          <SignedInAccount className="mt-auto" />
        </nav>
      }
      chat={
        error && (
          <ErrorState
            className="h-full"
            title="品牌信息加载失败"
            hint={error.message}
            action={
              <Button variant="outline" size="sm" onClick={reload}>
                <RefreshCw />
                重新加载
              </Button>
            }
          />
        )
      }
      right={<RightPanel brandId={brandId} onCreateTaskClick={() => {}} />}
    />
  )
}
