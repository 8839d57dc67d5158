import { DOUBLE_TAP_MS } from '@/lib/double-tap'
import { tapAfterSheet as tapOnceSheetIsGone } from './after-sheet'
import { openApp, type OpenAppOptions, type OpenedApp } from './app'

const WIZARD = '/pages/trailer/promo-creation?workId=story-umbrella&novelVersionId=story-umbrella-v1&source=mine'

export type OpenedWizard = Awaited<ReturnType<typeof openWizard>>

/** The page that makes a promo video of a story. With `sameAs` the app has been closed and is opened again. */
export async function openWizard(sameAs?: OpenedApp, options: OpenAppOptions = {}) {
  if (sameAs) await sameAs.page.close()
  const app = await openApp({ as: 'linwan', path: WIZARD, isHurried: true, ...options, ...(sameAs && { sameAs }) })
  const { page } = app
  const named = (name: string | RegExp) => page.getByRole('button', { name, exact: typeof name === 'string' })

  // An iPhone asks first whether its owner's stories may be given to an AI.
  if (options.phone === 'ios') await named('同意并继续').tap()

  const next = named(/^(下一步|确认全部资产)$/)
  /** What was ordered as the app was closed may never have left the phone. Then it is offered again. */
  const again = named('重试')

  const tapAfterSheet = (name: string | RegExp): Promise<void> => tapOnceSheetIsGone(named(name).first())

  return {
    ...app,
    named,
    tapAfterSheet,
    stage: page.locator('.asset-stage'),
    /** Through the first screen, and the question about the points where there is one. */
    async begin(): Promise<void> {
      await named('生宣发视频').tap()
      await named('继续生成').or(page.getByText('整理视频资产')).or(page.locator('.asset-stage')).first().waitFor()
      if (await named('继续生成').isVisible()) await named('继续生成').tap()
    },
    /** Goes from asset to asset, and takes the first candidate of each that has no choice. */
    async chooseAll(): Promise<void> {
      for (;;) {
        await next.or(again).waitFor()
        await chooseFirst()
        const isLast = (await next.innerText()) === '确认全部资产'
        if (isLast) return
        const shown = await placeOf()
        await next.tap()
        await page.waitForFunction(
          (former) =>
            document.querySelector('.asset-stage')?.getAttribute('aria-label') +
              (document.querySelector('.asset-stage__count')?.textContent ?? '') !==
            former,
          shown,
        )
      }
    },
    confirmAll: () => tapAfterSheet('确认全部资产'),
    /** Has the asset on the screen made from words alone. */
    async createByWords(): Promise<void> {
      await named(/^创建(人物|资产)$/).tap()
      await named('AI生成').tap()
      await tapAfterSheet(/^(生成.+资产|创建并使用)$/)
    },
    /** Has it made after a photo of one's own. */
    async createFromPhoto(file: string): Promise<void> {
      await named(/^创建(人物|资产)$/).tap()
      await named(/^(真人演|自己上传)$/).tap()
      await named(/^选择/).tap()
      const [album] = await Promise.all([page.waitForEvent('filechooser'), named('从相册选择').tap()])
      await album.setFiles(file)
      await named(/^(使用|确认)/).tap()
      const permission = page.getByRole('checkbox')
      if (await permission.count()) await permission.tap()
      await tapAfterSheet(/^(生成.+资产|创建并使用)$/)
    },
  }

  async function placeOf(): Promise<string> {
    const label = await page.locator('.asset-stage').getAttribute('aria-label')
    return `${label}${await page.locator('.asset-stage__count').textContent()}`
  }

  /**
   * Takes what the open sheet shows, or opens the first one. Somebody who is still being drawn can't be looked at, and is chosen
   * by themselves at the end, which may be as they are tapped.
   */
  async function chooseFirst(): Promise<void> {
    const tile = page.locator('.library-tile').nth(1)
    const choose = named(/^(选择该人物|确认使用)$/)
    const isSheetOpen = () => page.locator('.sheet').isVisible()
    const isChosen = () => next.isEnabled({ timeout: 1000 }).catch(() => false)
    while ((await isSheetOpen()) || !(await isChosen())) {
      const wanted = (await isSheetOpen()) ? choose : (await again.isVisible()) ? again : tile
      await wanted.tap({ timeout: 1000 }).catch(() => undefined)
      await page.waitForTimeout(DOUBLE_TAP_MS)
    }
  }
}

/** Looks at another app for a moment. */
export const leaveApp = ({ page }: Pick<OpenedApp, 'page'>): Promise<void> =>
  page.evaluate(() => {
    for (const isHidden of [true, false]) {
      Object.defineProperty(document, 'hidden', { value: isHidden, configurable: true })
      document.dispatchEvent(new Event('visibilitychange'))
    }
  })

interface ToldProduction {
  id: string
  spentPoints: number
}

export async function readProductions({ service }: Pick<OpenedApp, 'service'>): Promise<ToldProduction[]> {
  return ((await service.call('GET', '/dev/promos')) as { productions: ToldProduction[] }).productions
}
