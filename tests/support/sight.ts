/** Something that a finger can reach now, without scrolling. */
export interface Offer {
  x: number
  y: number
  label: string
  isField: boolean
}

/** Runs in the page. */
export function listOffers(): Offer[] {
  const controls = 'button, a[href], input, textarea, [role=button], [role=tab], [role=switch], [role=radio]'
  // The last page that isn't inert counts as the one on top. With none, `page` is undefined, and
  // only controls outside every `[data-route]` are left.
  const page = [...document.querySelectorAll('[data-route]:not([inert])')].at(-1)
  return [...document.querySelectorAll<HTMLElement>(controls)].flatMap((element) => {
    const ownPage = element.closest('[data-route]')
    // A control outside all pages passes the first test, since `ownPage` is null there. Only those
    // of a page below the top one are dropped by it.
    if ((ownPage && ownPage !== page) || element.closest('[inert]') || element.matches(':disabled')) return []
    const box = element.getBoundingClientRect()
    const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
    // What is covered at its centre drops out. So does what lies outside the viewport, where
    // `elementFromPoint` gives null and `contains(null)` is false. An icon inside a button still
    // counts as the button.
    if (!element.contains(document.elementFromPoint(x, y))) return []
    const label = (element.ariaLabel ?? element.innerText).trim().slice(0, 30)
    return [{ x, y, label, isField: element.matches('textarea, input:not([type=checkbox], [type=radio])') }]
  })
}

/** Runs in the page, once everything has come to rest: what nobody would accept wherever they are. */
export function findFaults(): string[] {
  const isSeen = (element: Element): boolean =>
    !element.closest('[inert]') && element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
  const pages = [...document.querySelectorAll<HTMLElement>('[data-route]')].filter(isSeen)
  const [page] = pages
  const route = page?.dataset.route ?? ''
  // The checks below need exactly one page, so none or several end it here.
  if (!page || pages.length > 1) return [`${pages.length} pages are in sight`]
  const faults: string[] = []
  if (!location.hash.startsWith(`#/${route}`)) faults.push(`the address is ${location.hash}`)
  if (!page.innerText.trim()) faults.push('the page is empty')
  if (page.querySelector('[aria-busy="true"]')) faults.push('it goes on loading')
  // Up to 20 characters on either side are kept, to show where it stands. The word boundaries let
  // a word like "nullable" pass.
  const oddWords = /.{0,20}(\bundefined\b|\bNaN\b|\bnull\b|\[object |Invalid Date).{0,20}/.exec(document.body.innerText)
  if (oddWords) faults.push(`it says "${oddWords[0]}"`)
  const dialogs = [...document.querySelectorAll<HTMLElement>('[role=dialog], [role=alertdialog]')].filter(isSeen)
  const words = dialogs.map((dialog) => dialog.innerText)
  // The set drops equal texts: two dialogs with the same words leave a size of 1, which is less
  // than 2.
  if (new Set(words).size < words.length) faults.push(`it asks twice: ${words.join(' / ')}`)
  if (document.activeElement?.closest('[inert]')) faults.push('the focus is out of reach')
  const sounds = [...document.querySelectorAll('video')].filter((video) => !video.paused && !video.muted)
  if (sounds.some((video) => !page.contains(video))) faults.push('a page that is gone still sounds')
  return faults
}
