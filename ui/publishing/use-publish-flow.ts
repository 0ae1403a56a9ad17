import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import { toast } from 'sonner'
import { text } from '../texts'
import type {
  CheckoutPayload,
  MediaSelectionWorkbenchProps,
  PublishCheckoutProps,
} from './media/checkout-payload'
import { type ArticleSource, flushEdits, type PreparedArticle, prepareArticle } from './prepare-article'

const t = text('workspace')

export interface PublishFlowProps extends ArticleSource {
  /** While false, all dialogs are hidden and keep their state. */
  open: boolean
  onClose(): void
}

type FlowState =
  | { step: 'mode_select' | 'direct_publish' }
  | { step: 'selection'; article: PreparedArticle; priceUpdates?: Record<string, string> }
  | { step: 'checkout'; article: PreparedArticle; payload: CheckoutPayload }

/** Returns the props of each dialog of the flow. A dialog that does not belong to the current step gets none. */
export function usePublishFlow({ open, onClose, ...source }: PublishFlowProps) {
  const [state, setState] = useState<FlowState>({ step: 'mode_select' })
  const [workbenchGeneration, setWorkbenchGeneration] = useState(0)
  const backToModes = () => setState({ step: 'mode_select' })
  const preparation = useMutation({
    mutationFn: () => prepareArticle(source),
    onSuccess: article => article && setState({ step: 'selection', article }),
  })

  const modeSelect = {
    open: open && state.step === 'mode_select',
    isPreparing: preparation.isPending,
    onClose,
    onSelectDirectPublish() {
      if (!source.knowledgeFile) return void toast.error(t('mediaDelivery.error.noFileSelected'))
      // The main process publishes the file as it is on disk.
      void flushEdits(source)
      setState({ step: 'direct_publish' })
    },
    onSelectThirdPartyPublish: () => preparation.mutate(),
  }

  const { knowledgeFile } = source
  const directPublish =
    state.step === 'direct_publish' && knowledgeFile
      ? { open, knowledgeFile, onClose: backToModes }
      : undefined

  const workbench: MediaSelectionWorkbenchProps | undefined =
    'article' in state
      ? {
          open,
          ...state.article,
          priceUpdates: state.step === 'selection' ? state.priceUpdates : undefined,
          onClose: backToModes,
          onProceedToCheckout: payload => setState({ step: 'checkout', article: state.article, payload }),
        }
      : undefined

  const checkout: PublishCheckoutProps | undefined =
    state.step === 'checkout'
      ? {
          open,
          onClose,
          checkoutPayload: state.payload,
          onBackToSelection: ({ items }) => {
            const priceUpdates = Object.fromEntries(items.map(({ code, price }) => [code, price]))
            setState({ step: 'selection', article: state.article, priceUpdates })
          },
          onPaymentSuccess: () => setWorkbenchGeneration(generation => generation + 1),
        }
      : undefined

  return { modeSelect, directPublish, workbench, workbenchGeneration, checkout }
}
