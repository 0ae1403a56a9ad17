import { webSiteUrl } from '../bridge'

const getMediaDeliveryOrdersWebUrl = () => webSiteUrl('/dashboard/account/media-delivery')

const getMediaDeliveryOrderWebUrl = (orderId: string) =>
  `${getMediaDeliveryOrdersWebUrl()}/${encodeURIComponent(orderId)}`

/** The main process hands every new window of the page to the system browser. */
export const openInBrowser = (url: string) => void window.open(url, '_blank', 'noopener,noreferrer')

export const openMediaDeliveryOrders = () => openInBrowser(getMediaDeliveryOrdersWebUrl())

export const openMediaDeliveryOrderDetail = (orderId: string) =>
  openInBrowser(getMediaDeliveryOrderWebUrl(orderId))
