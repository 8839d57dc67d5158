/*
 * Shows the sample screens side by side, each state in a frame of its own that loads the phone
 * page. The form chooses phone, size, text scale and which screens and states appear. Each change
 * of it builds all frames anew.
 */
import { SCREENS } from './samples'

const form = document.querySelector('form')
const main = document.querySelector('main')

function show(): void {
  const chosen = new FormData(form ?? undefined)
  const textOf = (name: string): string => {
    const value = chosen.get(name)
    return typeof value === 'string' ? value : ''
  }
  // The option holds three parts: "ios 390 844" would give the phone "ios" and a frame of 390 by
  // 844.
  const [phone = '', width = '', height = ''] = textOf('phone').split(' ')
  // Both filters look for a part of the name. An empty one is in every name and so lets everything
  // through.
  const shown = Object.entries(SCREENS).flatMap(([screen, { states }]) =>
    Object.keys(states)
      .filter((state) => screen.includes(textOf('screen')) && state.includes(textOf('state')))
      .map((state) => frameOf({ phone, screen, state, scale: textOf('scale') || '1' }, { width, height })),
  )
  main?.replaceChildren(...shown)
}

function frameOf(query: Record<string, string>, size: { width: string; height: string }): HTMLElement {
  const figure = document.createElement('figure')
  const caption = document.createElement('figcaption')
  caption.textContent = `${query.screen} · ${query.state}`
  const frame = Object.assign(document.createElement('iframe'), size, {
    title: caption.textContent,
    loading: 'lazy',
    src: `/dev/screens/phone.html?${new URLSearchParams(query)}`,
  })
  figure.append(caption, frame)
  return figure
}

form?.addEventListener('change', show)
show()
