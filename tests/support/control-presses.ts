import type { Page } from 'playwright-core'

const CONTROLS = 'button, a[href], input, textarea, select, [role=button], [role=switch], [role=slider]'

export interface Control {
  /** Label and place: the same after the page was opened anew. */
  name: string
  /** Rows of a list have the same. */
  kind: string
}

/** Stands in the page. */
interface Presser {
  /** All that can be pressed now, in sight and below it. */
  list(): Control[]
  /** Brings it in sight, and tells where to press. */
  findPlace(name: string): { x: number; y: number } | undefined
  /** What changes from now on does so by itself. */
  learnNoise(): void
  /** Tells whether something else changes. */
  hear(withinMs: number): Promise<boolean>
  readPage(): { id: string; route: string; text: string; isBusy: boolean; hasLayer: boolean }
}

declare global {
  interface Window {
    presser: Presser
  }
}

/** One row of a list does what the others do. */
const MOST_OF_A_KIND = 6
const MOST_PRESSES = 40
/** After signing out there is nothing left to press, and a search without new words finds nothing new. */
const LEFT_OUT = /^(退出登录|搜索 )/

/** `window.presser` finds what can be pressed, and tells whether a press did anything. */
const installPresser = (page: Page): Promise<void> => page.evaluate(createPresser, CONTROLS)

const readPage = (page: Page) => page.evaluate(() => window.presser.readPage())

/** Until the page stands still, with all its words. Gives its id. */
async function settle(page: Page): Promise<string> {
  let before = ''
  const deadlineMs = Date.now() + 5000
  for (;;) {
    const { id, text, isBusy } = await readPage(page)
    if ((text && !isBusy && before === id + text) || Date.now() > deadlineMs) return id
    before = id + text
    await page.waitForTimeout(100)
  }
}

/** As if the address was typed. Gives no id where the open page insists on staying, as with unsaved words. */
async function open(page: Page, address: string): Promise<string> {
  const { id } = await readPage(page)
  await page.evaluate((next) => void (location.hash = next), address)
  for (let tries = 0; tries < 80; tries++) {
    if ((await readPage(page)).id !== id) return settle(page)
    await page.waitForTimeout(100)
  }
  return ''
}

/** Null when it can't be reached any more. */
async function press(page: Page, name: string, withinMs: number): Promise<boolean | null> {
  const place = await page.evaluate((one) => window.presser.findPlace(one), name)
  if (!place) return null
  await page.evaluate(() => window.presser.learnNoise())
  await page.waitForTimeout(150)
  let isElsewhere = false
  const leave = (): void => void (isElsewhere = true)
  page.on('filechooser', leave).on('popup', leave)
  const hearing = page.evaluate((ms) => window.presser.hear(ms), withinMs).catch(() => true)
  await page.touchscreen.tap(place.x, place.y)
  const isHeard = await hearing
  page.off('filechooser', leave).off('popup', leave)
  return isHeard || isElsewhere
}

/** Presses all that a page offers, also in the sheets that a press has opened, and names what did nothing. */
export async function pressAll(page: Page, address: string): Promise<string[]> {
  const faults: string[] = []
  await installPresser(page)
  try {
    await pressEach(page, address, faults)
  } catch (error) {
    // A press may have led out of the app. That is the end of it.
    if (await page.evaluate(() => 'presser' in window)) throw error
  }
  return faults
}

async function pressEach(page: Page, address: string, faults: string[]): Promise<void> {
  const pressed = new Set<string>()
  const countOfKind = new Map<string, number>()
  const start = new URL(page.url()).hash.slice(1)
  let home = await open(page, address)

  /** The page that was open before lies below. */
  const isBelow = async () => `/${(await readPage(page)).route}` === start

  async function openAgain(): Promise<void> {
    const isReady = (await isBelow()) || (await open(page, start)) !== ''
    home = isReady ? await open(page, address) : ''
  }
  async function closeLayer(): Promise<void> {
    await page.evaluate(() => history.back())
    await page.waitForTimeout(200)
    if ((await settle(page)) !== home) await openAgain()
  }
  async function findNext(): Promise<string | undefined> {
    const all = await page.evaluate(() => window.presser.list())
    const next = all.find(
      ({ name, kind }) => !pressed.has(name) && !LEFT_OUT.test(name) && (countOfKind.get(kind) ?? 0) < MOST_OF_A_KIND,
    )
    if (!next) return undefined
    pressed.add(next.name)
    countOfKind.set(next.kind, (countOfKind.get(next.kind) ?? 0) + 1)
    return next.name
  }
  async function pressOne(name: string): Promise<void> {
    if ((await press(page, name, 1000)) === false) {
      // Something may have been in its way, or done already.
      await openAgain()
      if (home && (await press(page, name, 8000)) === false) faults.push(`${address}: ${name} does nothing`)
    }
    if ((await settle(page)) === home) return
    const { text, route } = await readPage(page)
    if (!text || route === 'pages/common/not-found') faults.push(`${address}: ${name} leads nowhere`)
    await openAgain()
  }

  /** False when there is nothing left. */
  async function goOn(): Promise<boolean> {
    const name = await findNext()
    if (name !== undefined) await pressOne(name)
    else if (!(await readPage(page)).hasLayer) return false
    else await closeLayer()
    return home !== '' && pressed.size < MOST_PRESSES
  }

  // Sheets may come back by themselves.
  for (let turn = 0; turn < 2 * MOST_PRESSES; turn++) if (!(await goOn())) return
}

/** Runs in the page. */
function createPresser(controls: string): void {
  let noise = new Map<Node, Set<string>>()
  let isLearning = true
  let tellEffect: (isHeard: boolean) => void = () => undefined
  let current: Element | undefined

  const topPage = () => [...document.querySelectorAll<HTMLElement>('[data-route]:not([inert])')].at(-1)
  const isInSight = (element: Element): boolean =>
    !element.closest('[inert]') && element.checkVisibility({ opacityProperty: true, visibilityProperty: true })

  /** A place where things come and go by themselves may do so, unless it is the one around the control. */
  function isNoise(node: Node, what: string): boolean {
    if (noise.get(node)?.has(what)) return true
    for (let place: Node | null = node; place; place = place.parentNode) {
      if (place instanceof HTMLElement && place !== node && place.matches('[data-route][inert]')) return true
      if (noise.get(place)?.has('childList') && !(current && place.contains(current))) return true
    }
    return false
  }

  function notice(node: Node, what: string): void {
    // The page has just been scrolled to the control.
    if (isLearning && what === 'scroll') return
    if (isLearning) noise.set(node, (noise.get(node) ?? new Set()).add(what))
    // The focus moves with every press, and a script that is loaded shows nothing yet.
    else if (what !== 'tabindex' && !document.head.contains(node) && !isNoise(node, what)) tellEffect(true)
  }

  const options = { subtree: true, childList: true, characterData: true, attributes: true }
  new MutationObserver((records) => {
    for (const { target, type, attributeName } of records) notice(target, attributeName ?? type)
  }).observe(document, options)
  for (const type of ['scroll', 'play', 'pause', 'seeking', 'volumechange', 'input']) {
    document.addEventListener(type, ({ target }) => target instanceof Node && notice(target, type), true)
  }
  document.addEventListener('focusin', ({ target }) => {
    if (target instanceof HTMLElement && target.matches('input, textarea, select')) notice(target, 'focus')
  })

  function kindOf(element: Element): string {
    const names: string[] = []
    for (let place: Element | null = element; place && names.length < 4; place = place.parentElement) {
      names.push(place.classList[0] ?? place.localName)
    }
    return names.join(' in ')
  }

  function nameOf(element: HTMLElement): string {
    const label = element.ariaLabel ?? (element.innerText || element.getAttribute('placeholder')) ?? ''
    return `${label.replaceAll(/\s+/g, ' ').replaceAll(/\d+/g, '0').trim().slice(0, 30)} (${kindOf(element)})`
  }

  /** A control whose choice is made already has nothing to do. */
  const canDoSomething = (element: Element): boolean =>
    !element.matches(':disabled, [aria-disabled=true], [aria-selected=true], [aria-pressed=true]') &&
    !element.matches('[role=radio][aria-checked=true], [aria-current]:not([aria-current=false])')

  function placeOf(element: Element): { x: number; y: number } | undefined {
    element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' })
    const { left, top, width, height } = element.getBoundingClientRect()
    const places = [0.5, 0.2, 0.8].map((part) => ({ x: left + width * part, y: top + height / 2 }))
    return places.find(({ x, y }) => {
      const hit = document.elementFromPoint(x, y)
      return hit !== null && element.contains(hit) && hit.closest(controls) === element
    })
  }

  const findLayer = () => [...document.querySelectorAll('[role=dialog], [role=alertdialog]')].filter(isInSight).at(-1)

  function findControls(): HTMLElement[] {
    const page = topPage()
    const layer = findLayer()
    const all = [...(layer ?? document).querySelectorAll<HTMLElement>(`:is(${controls})`)]
    const isOnTop = (element: Element): boolean => (element.closest('[data-route]') ?? page) === page
    return all.filter((element) => isOnTop(element) && isInSight(element) && canDoSomething(element))
  }

  window.presser = {
    list: () => findControls().map((element) => ({ name: nameOf(element), kind: kindOf(element) })),
    findPlace(name) {
      current = findControls().find((element) => nameOf(element) === name)
      return current && placeOf(current)
    },
    learnNoise() {
      noise = new Map()
      isLearning = true
    },
    hear(withinMs) {
      isLearning = false
      return new Promise((resolve) => {
        tellEffect = resolve
        setTimeout(resolve, withinMs, false)
      })
    },
    readPage() {
      const page = topPage()
      const { page: id = '', route = '' } = page?.dataset ?? {}
      const isBusy = page?.querySelector('[aria-busy=true]') != null
      return { id, route, text: page?.innerText.trim() ?? '', isBusy, hasLayer: findLayer() !== undefined }
    },
  }
}
