/*
 * Draws the full-screen page on which somebody decides about a payment, for a wallet app or for
 * the phone's store. Both exported functions hand their seller, amount and button labels to `ask`,
 * which builds one button for each label and returns a promise of the deed that was clicked. The
 * deeds come from the lists of the pose without "asks", since that one means that this page is to
 * be shown.
 */
import type { STORE_DEEDS, WALLET_DEEDS } from './pose'

/** What somebody may do in an app that takes payments. */
export type WalletDeed = Exclude<(typeof WALLET_DEEDS)[number], 'asks'>
/** And in the phone's own store. */
export type StoreDeed = Exclude<(typeof STORE_DEEDS)[number], 'asks'>

export interface Seller {
  name: string
  color: string
}
const STORE: Seller = { name: '应用商店', color: '#0a84ff' }
/**
 * The record must name each deed, so a new one does not compile until it has a label. The order
 * counts, too: buttons appear in the order of the keys, and the style fills the first one with the
 * seller's colour.
 */
const WALLET_BUTTONS: Record<WalletDeed, string> = {
  pays: '付款',
  cancels: '取消付款',
  fails: '付款失败',
  leaves: '离开，不作答',
}
const STORE_BUTTONS: Record<StoreDeed, string> = {
  buys: '购买',
  cancels: '取消',
  waits: '请家长批准，稍后同意',
  'waits-long': '请家长批准，一小时后同意',
  declined: '请家长批准，稍后拒绝',
  forbidden: '不允许购买',
  fails: '没有结果',
}

const STYLE = `
  :host { position: fixed; inset: 0; z-index: 2147482500; display: grid; grid-template-rows: 1fr auto; gap: 24px; padding: 0 24px 48px; background: #f5f6f8; color: #17181a; font: 16px/1.5 'PingFang SC', 'Noto Sans CJK SC', system-ui, sans-serif }
  @media (width >= 600px) and (hover: hover) and (pointer: fine) { :host { width: 392px; margin: 0 auto } }
  header { place-self: center; text-align: center }
  h1 { margin: 0; color: var(--wallet); font-size: 18px }
  p { margin: 8px 0 0; font: 600 40px/1.2 system-ui, sans-serif }
  small { color: #63666d }
  nav { display: grid; gap: 12px }
  button { min-height: 48px; border: 1px solid #d5d8de; border-radius: 12px; background: #fff; color: inherit; font: inherit; cursor: pointer }
  button:first-child { border-color: transparent; background: var(--wallet); color: #fff; font-weight: 600 }`

export const askInWallet = (wallet: Seller, amountMinor: number): Promise<WalletDeed> =>
  ask(wallet, amountMinor, WALLET_BUTTONS)
export const askInStore = (amountMinor: number): Promise<StoreDeed> => ask(STORE, amountMinor, STORE_BUTTONS)

/** Covers everything until somebody has decided. */
function ask<Deed extends string>(
  { name, color }: Seller,
  amountMinor: number,
  buttons: Record<Deed, string>,
): Promise<Deed> {
  // The shadow root keeps these bare element rules, such as those for `button` and `p`, away from
  // the app, and the app's own selectors away from this page.
  const host = document.createElement('posed-wallet')
  host.style.setProperty('--wallet', color)
  const root = host.attachShadow({ mode: 'open' })
  // The amount is in hundredths: 1234 is shown as ¥12.34, and 5 as ¥0.05.
  root.innerHTML = `<style>${STYLE}</style>
    <header><h1>${name}</h1><p>¥${(amountMinor / 100).toFixed(2)}</p><small>演示付款，不会扣款</small></header><nav></nav>`
  // It settles by a click only and never times out, so the caller waits as long as the page is
  // open. The page is gone from the document before the caller goes on.
  return new Promise((resolve) => {
    for (const deed of Object.keys(buttons) as Deed[]) {
      const button = document.createElement('button')
      button.textContent = buttons[deed]
      button.addEventListener('click', () => {
        host.remove()
        resolve(deed)
      })
      root.querySelector('nav')?.append(button)
    }
    // Added last, when all its buttons are in place.
    document.body.append(host)
  })
}
