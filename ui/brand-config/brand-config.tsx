import { useQueryClient } from '@tanstack/react-query'
import { Settings } from 'lucide-react'
import { useEffect } from 'react'
import { PanelHeader } from '../kit/panel-header'
import { ErrorState } from '../kit/placeholders'
import { text } from '../texts'
import { useTrackScreen } from '../usage/use-track-screen'
import { BasicInfoSection } from './basic-info-section'
import { CompetitorsSection } from './competitors-section'
import { PlatformTracking } from './platforms/platform-tracking'
import { usePlatformTracking } from './platforms/use-platform-tracking'
import { ProductsSection } from './products-section'
import { useQuestionMatrix } from './questions/use-question-matrix'
import { DeleteConfirmation } from './section-parts'
import { useBrandConfig } from './use-brand-config'

const t = text('workspace')

/** The tab in which a brand's information, products, competitors, platforms and questions are edited. */
export function BrandConfig({ brandId }: { brandId: string }) {
  useTrackScreen('workspace_tab_brand_config', { brandId })
  return (
    <div className="flex h-full flex-col">
      <PanelHeader icon={<Settings />} title={t('bc.brandConfigTitle')} />
      <div className="@container relative min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
        <Sections key={brandId} brandId={brandId} />
      </div>
    </div>
  )
}

function Sections({ brandId }: { brandId: string }) {
  const config = useBrandConfig(brandId)
  const platforms = usePlatformTracking(brandId)
  const matrix = useQuestionMatrix(brandId)
  useOutsideChanges(brandId)

  return (
    <div className="flex flex-col gap-6 px-(--page-inset,--spacing(4)) pt-4.5 pb-8">
      {config.state || config.loading ? (
        <>
          <BasicInfoSection brandId={brandId} config={config} matrix={matrix} />
          <ProductsSection brandId={brandId} config={config} matrix={matrix} />
          <CompetitorsSection brandId={brandId} config={config} />
        </>
      ) : (
        <ErrorState title="品牌配置加载失败" onRetry={config.reload} />
      )}
      <PlatformTracking {...platforms} />
      <DeleteConfirmation
        title={t('bc.deleteQuestion')}
        description={t('bc.deleteQuestionConfirm')}
        {...matrix.confirmation}
      />
    </div>
  )
}

/** Reloads the tab when brand records have changed outside this tab. */
function useOutsideChanges(brandId: string) {
  const client = useQueryClient()
  useEffect(() => {
    function reload() {
      for (const area of ['brand-config', 'platform-tracking', 'questions'])
        void client.invalidateQueries({ queryKey: [area, brandId] })
    }
    addEventListener('velmora:brands-changed', reload)
    return () => removeEventListener('velmora:brands-changed', reload)
  }, [client, brandId])
}
