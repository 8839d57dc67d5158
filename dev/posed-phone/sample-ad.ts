/*
 * Registers a custom element that acts out an ad without any network. Once connected, it reads the
 * pose, waits, and then either dispatches "error" or draws its scene and dispatches "show".
 * Leaving the document earlier stops the wait, and neither event comes.
 */
import type { Pose } from './pose'

const LOAD_MS = { warm: 300, cold: 1200 }

const SCENE = `
  <style>
    :host { position: relative; overflow: hidden; background: linear-gradient(#10233f, #2d4a63 55%, #c9824c 56%, #7b4428); color: #fff8ec; font: 16px 'Noto Sans SC', system-ui, sans-serif }
    .sun { position: absolute; left: 50%; top: 31%; width: 46%; aspect-ratio: 1; border-radius: 50%; background: radial-gradient(#ffe3a8, #f4a65b 70%); translate: -50% 0; animation: rise 4s ease-in-out infinite alternate }
    .cup { position: absolute; left: 50%; top: 52%; width: 34%; translate: -50% 0 }
    .steam { animation: drift 2.4s ease-in-out infinite }
    .text { position: absolute; inset: auto 24px 12%; display: grid; gap: 8px }
    .text b { font-size: 24px }
    small { justify-self: start; padding: 2px 8px; border: 1px solid #fff8; border-radius: 6px }
    @keyframes rise { to { translate: -50% -12% } }
    @keyframes drift { 50% { transform: translateY(-5px); opacity: .4 } }
    @media (prefers-reduced-motion: reduce) { * { animation: none !important } }
  </style>
  <div class="sun"></div>
  <svg class="cup" viewBox="0 0 120 120" fill="none" stroke-linecap="round">
    <path class="steam" d="M44 34q-8-9 0-18t0-14M64 34q-8-9 0-18t0-14" stroke="#fff8ec" stroke-width="4"/>
    <path d="M92 58h8a14 14 0 0 1 0 28H88" stroke="#fff8ec" stroke-width="8"/>
    <path d="M16 46h78v32a34 34 0 0 1-34 34H50a34 34 0 0 1-34-34z" fill="#fff8ec"/>
  </svg>
  <div class="text"><small>广告</small><b>慢慢来茶室</b><span>第一杯热茶，等太阳落山。</span></div>`

/** The outside network's view, with an ad of our own: nothing is loaded from anywhere. */
export function defineSampleAd(readPose: () => Partial<Pose> | undefined): void {
  // A name can be defined once per page; a second call would throw.
  customElements.define(
    'lumo-csj-draw',
    class extends HTMLElement {
      #timer: ReturnType<typeof setTimeout> | undefined

      connectedCallback(): void {
        // Read at each connection, so a changed pose counts for the next ad. Without a pose the ad
        // shows after the cold 1200 ms.
        const { ad: outcome, isAdRuntimeWarm } = readPose() ?? {}
        if (outcome === 'hangs') return
        this.#timer = setTimeout(
          () => {
            if (outcome === 'fails')
              return void this.dispatchEvent(new CustomEvent('error', { detail: { code: 20001 } }))
            // An element that is put back into the document still has its root, and attaching
            // another would throw.
            const root = this.shadowRoot ?? this.attachShadow({ mode: 'open' })
            root.innerHTML = SCENE
            // Neither event bubbles, so listeners have to sit on the element itself.
            this.dispatchEvent(new CustomEvent('show'))
          },
          LOAD_MS[isAdRuntimeWarm ? 'warm' : 'cold'],
        )
      }

      disconnectedCallback(): void {
        clearTimeout(this.#timer)
      }
    },
  )
}
