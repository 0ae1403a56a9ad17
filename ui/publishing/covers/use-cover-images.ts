import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useRef, useState } from 'react'
import { toast } from 'sonner'
import { computeDocId } from '../../../common/doc-id'
import { errorMessage } from '../../../common/error-message'
import { text } from '../../texts'
import { trackPublishing } from '../accounts/track-publishing'
import type { PublishKnowledgeFile } from '../prepare-article'
import { type Cover, deleteCachedImage, loadCachedImages, saveCachedImage } from './cover-cache'
import {
  type CropRectangle,
  cropImage,
  IMAGE_VALIDATION,
  type Picture,
  validateImage,
} from './cover-pictures'

const t = text('workspace')
const { maxCovers } = IMAGE_VALIDATION

/** The document's covers, and the queue of picked pictures that wait to be cropped. */
export function useCoverImages(file: PublishKnowledgeFile) {
  const { brandId, filePath } = file
  const queryClient = useQueryClient()
  const queryKey = ['publish-covers', brandId, filePath]
  const { data: covers = [], isPending } = useQuery({
    queryKey,
    queryFn: () => loadCachedImages(brandId, computeDocId(filePath)),
    staleTime: Infinity,
  })
  const changeCovers = (change: (covers: Cover[]) => Cover[]) =>
    queryClient.setQueryData<Cover[]>(queryKey, (current = []) => change(current))

  const [queue, setQueue] = useState<(Picture & { id: string })[]>([])
  const [isChecking, setIsChecking] = useState(false)
  const [isSaving, setIsSaving] = useState(false)
  // State would be too late for two presses that arrive before the next render.
  const confirmedId = useRef<string>(undefined)
  const [cropping] = queue
  const moveOn = () => setQueue(waiting => waiting.filter(picture => picture !== cropping))

  const track = (action: string, added = 0, properties?: Record<string, unknown>) =>
    trackPublishing('workspace_knowledge_publish_cover', file, action, {
      image_count: Math.max(0, covers.length + added),
      ...properties,
    })

  async function pick(files: File[]) {
    if (!files.length) return
    const free = maxCovers - covers.length - queue.length
    if (free <= 0) return void toast.error(t('knowledge.editor.publishImageMaxReached'))
    if (files.length > free) toast.info(t('knowledge.editor.publishImageTruncated', { count: free }))
    const taken = files.slice(0, free)
    setIsChecking(true)
    const passed = await keepValid(taken)
    setIsChecking(false)
    const counts = { file_count: taken.length, valid_count: passed.length }
    if (!passed.length) return track('upload_failed', 0, { status: 'failure', ...counts })
    track('upload_confirm', passed.length, { status: 'success', ...counts })
    setQueue(passed.map(picture => ({ ...picture, id: crypto.randomUUID() })))
  }

  async function confirmCrop(rectangle: CropRectangle) {
    if (confirmedId.current === cropping.id) return
    confirmedId.current = cropping.id
    track('crop_confirm', 1)
    setIsSaving(true)
    try {
      const dataUri = await cropImage(cropping.dataUri, rectangle)
      const id = await saveCachedImage(brandId, computeDocId(filePath), covers.length, dataUri)
      changeCovers(current => [...current, { id, dataUri }])
    } catch (error) {
      console.error('[PublishDialog] Failed to save a cover:', error)
      toast.error(t('knowledge.editor.publishImageSaveFailed'))
    }
    setIsSaving(false)
    moveOn()
  }

  function cancelCrop() {
    if (isSaving) return
    track('crop_cancel')
    moveOn()
  }

  async function remove({ id }: Cover) {
    track('delete', -1)
    try {
      await deleteCachedImage(brandId, computeDocId(filePath), id)
      changeCovers(current => current.filter(cover => cover.id !== id))
    } catch (error) {
      console.error('[PublishDialog] Failed to delete a cover:', error)
      toast.error(t('knowledge.editor.publishImageDeleteFailed'))
    }
  }

  const isBusy = isPending || isChecking
  return { covers, isBusy, cropping, isSaving, pick, confirmCrop, cancelCrop, remove, track }
}

export type CoverImages = ReturnType<typeof useCoverImages>

async function keepValid(files: File[]) {
  const pictures: Picture[] = []
  for (const file of files)
    try {
      pictures.push(await validateImage(file))
    } catch (error) {
      toast.error(`${file.name}: ${errorMessage(error)}`)
    }
  return pictures
}
