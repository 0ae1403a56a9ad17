import { TrendingUp } from 'lucide-react'
import { formKey, useInterruptedForm } from '../kept-edits'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { CompetitorDialog } from './forms/competitor-dialog'
import { MAX_COUNT } from './limits'
import { EMPTY_COMPETITOR, type UiCompetitor } from './records'
import {
  AddButton,
  Card,
  CardActions,
  DeleteConfirmation,
  Details,
  EmptyBox,
  Identity,
  PlaceholderCard,
  Section,
  Tags,
} from './section-parts'
import { actionType } from './usage'
import type { BrandConfigData } from './use-brand-config'
import { useOpening } from './use-opening'

const t = text('workspace')

export function CompetitorsSection({ brandId, config }: { brandId: string; config: BrandConfigData }) {
  const { state, loading, isConfigured } = config
  const dialog = useOpening<UiCompetitor>()
  const deletion = useOpening<UiCompetitor>()
  const toDelete = deletion.subject
  useInterruptedForm(
    state && [...state.competitors, EMPTY_COMPETITOR],
    ({ id }: UiCompetitor) => formKey(brandId, 'competitor', id),
    dialog.show,
  )

  function edit(competitor: UiCompetitor) {
    const { id: competitor_id } = competitor
    tracker.track('workspace_brand_config_click', {
      brand_id: brandId,
      target: 'competitor',
      action_type: actionType(competitor_id),
      competitor_id,
    })
    dialog.show(competitor)
  }

  return (
    <Section
      icon={TrendingUp}
      title={t('bc.competitorTab')}
      action={
        !isConfigured && (
          <AddButton
            label={t('bc.addCompetitor')}
            count={state?.competitors.length ?? 0}
            limit={MAX_COUNT.COMPETITOR}
            loading={loading}
            onClick={() => edit(EMPTY_COMPETITOR)}
          />
        )
      }
    >
      {!state && <PlaceholderCard />}
      {state?.competitors.length === 0 && <EmptyBox>{t('bc.noCompetitorData')}</EmptyBox>}
      {state?.competitors.map(competitor => (
        <Card key={competitor.id}>
          <div className="flex gap-2 py-3.5">
            <Identity name={competitor.name} website={competitor.website_url} />
            {!isConfigured && (
              <CardActions onEdit={() => edit(competitor)} onDelete={() => deletion.show(competitor)} />
            )}
          </div>
          {competitor.related_products.length > 0 && (
            <Details>
              <span className="mr-1">{t('bc.competitorTable.relatedProducts')}</span>
              <Tags tags={competitor.related_products} />
            </Details>
          )}
        </Card>
      ))}
      {dialog.subject && (
        <CompetitorDialog
          key={dialog.key}
          open={dialog.open}
          onClose={dialog.close}
          brandId={brandId}
          competitor={dialog.subject}
          onSave={config.handleSaveCompetitor}
        />
      )}
      {toDelete && (
        <DeleteConfirmation
          open={deletion.open}
          title={t('bc.deleteCompetitor')}
          description={t('bc.deleteCompetitorConfirm', { name: toDelete.name })}
          onConfirm={() => config.deleteCompetitor(toDelete).finally(deletion.close)}
          onCancel={deletion.close}
        />
      )}
    </Section>
  )
}
