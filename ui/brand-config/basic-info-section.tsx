import { Info, Pencil } from 'lucide-react'
import { formKey, useInterruptedForm } from '../kept-edits'
import { Button } from '../kit/button'
import { DEFAULT_CONTENT } from '../kit/format'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { BrandBasicInfoDialog } from './forms/brand-basic-info-dialog'
import { QuestionList } from './questions/question-list'
import type { QuestionMatrix } from './questions/use-question-matrix'
import type { BrandBasicInfo } from './records'
import { Card, Details, Identity, PlaceholderCard, Section, Tags } from './section-parts'
import type { BrandConfigData } from './use-brand-config'
import { useOpening } from './use-opening'

const t = text('workspace')

export function BasicInfoSection({
  brandId,
  config,
  matrix,
}: {
  brandId: string
  config: BrandConfigData
  matrix: QuestionMatrix
}) {
  const dialog = useOpening<BrandBasicInfo>()
  const info = config.state?.basicInfo
  useInterruptedForm(info && [info], () => formKey(brandId, 'basic_info'), dialog.show)

  function edit() {
    if (!info) return
    tracker.track('workspace_brand_config_click', {
      brand_id: brandId,
      target: 'basic_info',
      action_type: 'update',
    })
    dialog.show(info)
  }

  return (
    <Section
      icon={Info}
      title={t('bc.basicInfo')}
      action={
        !config.isConfigured && (
          <Button variant="outline" size="sm" disabled={!info} onClick={edit}>
            <Pencil />
            {t('bc.edit')}
          </Button>
        )
      }
    >
      {info ? (
        <Card>
          <BrandConfigInfo info={info} />
          <QuestionList matrix={matrix} isConfigured={config.isConfigured} />
        </Card>
      ) : (
        <PlaceholderCard />
      )}
      {dialog.subject && (
        <BrandBasicInfoDialog
          key={dialog.key}
          open={dialog.open}
          onClose={dialog.close}
          brandId={brandId}
          basicInfo={dialog.subject}
          onSave={config.handleSaveBrandInfo}
        />
      )}
    </Section>
  )
}

const BrandConfigInfo = ({ info }: { info: BrandBasicInfo }) => (
  <>
    <div className="flex items-center gap-4 py-4">
      {info.logo_data ? (
        <img src={info.logo_data} alt={info.name} className="size-14 shrink-0 rounded-sheet object-contain" />
      ) : (
        <span className="flex size-14 shrink-0 items-center justify-center rounded-sheet border border-dashed border-border-strong text-muted-foreground">
          {DEFAULT_CONTENT}
        </span>
      )}
      <Identity
        name={info.name}
        industry={info.industry}
        aliases={info.aliases}
        website={info.website_urls[0]}
      />
    </div>
    <Details description={info.description}>
      {info.keywords.length > 0 ? <Tags tags={info.keywords} /> : DEFAULT_CONTENT}
    </Details>
  </>
)
