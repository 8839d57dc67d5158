import type { WalletPayment } from '@/platform/shell'
import type { WALLET_DEEDS } from './pose'

/** What somebody may do in an app that takes payments. */
export type WalletDeed = Exclude<(typeof WALLET_DEEDS)[number], 'asks'>

const NAMES = { alipay: '支付宝', wxpay: '微信支付' }
const COLORS = { alipay: '#1d6fe8', wxpay: '#15ad5c' }
const BUTTONS: Record<WalletDeed, string> = {
  pays: '付款',
  cancels: '取消付款',
  fails: '付款失败',
  leaves: '离开，不作答',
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

/** Covers everything until somebody has decided. */
export function askInWallet(provider: WalletPayment['provider'], amountMinor: number): Promise<WalletDeed> {
  const host = document.createElement('posed-wallet')
  host.style.setProperty('--wallet', COLORS[provider])
  const root = host.attachShadow({ mode: 'open' })
  root.innerHTML = `<style>${STYLE}</style>
    <header><h1>${NAMES[provider]}</h1><p>¥${(amountMinor / 100).toFixed(2)}</p><small>演示付款，不会扣款</small></header><nav></nav>`
  return new Promise((resolve) => {
    for (const deed of ['pays', 'cancels', 'fails', 'leaves'] as const) {
      const button = document.createElement('button')
      button.textContent = BUTTONS[deed]
      button.addEventListener('click', () => {
        host.remove()
        resolve(deed)
      })
      root.querySelector('nav')?.append(button)
    }
    document.body.append(host)
  })
}
