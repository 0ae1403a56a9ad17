// The practice cashier stands in for the payment provider's page, inside the checkout's frame of 180 × 180 pixels.
import { type Call, formBody, type Routes } from '../http/call'
import { type Html, html } from '../pages/html'
import { asset, page } from '../pages/page'
import style from './cashier.css?raw'
import type { Payment, Payments } from './payments'

const ENTRY_PATH = '/practice-cashier'
const PAY_PATH = '/practice-cashier/pay'
const STYLE_PATH = '/practice-cashier/style.css'

/** A form that goes from the window's HTTPS page to plain HTTP arrives with "Origin: null". */
export const CASHIER_ENTRY_ROUTE = `POST ${ENTRY_PATH}`

const ticketForm = (action: string, ticket: string, button?: Html) =>
  html`<form method="post" action="${action}"><input type="hidden" name="ticket" value="${ticket}">${button}</form>`

/** Returns the form that leads to the cashier. */
export const cashierForm = (serviceOrigin: string, ticket: string) =>
  ticketForm(serviceOrigin + ENTRY_PATH, ticket)

export function cashierRoutes(payments: Payments, pageOrigins: readonly string[]): Routes {
  const ticketOf = (call: Call) => formBody(call).get('ticket') ?? ''
  const show = ({ status, ticket, order }: Payment) => {
    const action = {
      pending: ticketForm(PAY_PATH, ticket, html`<button>模拟支付</button>`),
      success: html`<p class="outcome paid">已支付</p>`,
      closed: html`<p class="outcome">交易已关闭</p>`,
    }[status]
    return page({
      title: '练习收银台',
      policy: { 'frame-ancestors': pageOrigins.join(' ') || "'none'" },
      head: html`<link rel="stylesheet" href="${STYLE_PATH}">`,
      body: html`<p class="name">练习收银台</p><h1>¥${order.amount}</h1>${action}<p class="note">仅供练习，不会扣款</p>`,
    })
  }
  return {
    [CASHIER_ENTRY_ROUTE]: call => show(payments.getByTicket(ticketOf(call))),
    [`POST ${PAY_PATH}`]: call => show(payments.pay(ticketOf(call))),
    [`GET ${STYLE_PATH}`]: asset('text/css', style),
  }
}
