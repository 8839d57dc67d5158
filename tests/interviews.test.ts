import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { poseIphoneBrowser } from './support/iphone-browser'

const TOLD = '是你外公从供销社换来的，那年月一把伞要攒半年。'
const KEYBOARD = 300

it("keeps an answer and its button in sight above the keyboard of an iPhone's browser", async () => {
  const size = { width: 360, height: 640 }
  const { page, context } = await openApp({ build: 'web', size })
  await poseIphoneBrowser(context, KEYBOARD)
  await page.goto(`${new URL(page.url()).origin}/pages/h5/h5-accept?inviteId=invite-open`)
  await page.getByRole('button', { name: '接受采访' }).tap()
  const field = page.getByRole('textbox', { name: '采访回答' })
  await field.tap()
  await field.fill(TOLD)
  const send = page.getByRole('button', { name: '提交回答' })
  const bottomOf = async (): Promise<number> => {
    const { y = Number.NaN, height = 0 } = (await send.boundingBox()) ?? {}
    return y + height
  }
  await expect.poll(bottomOf).toBeLessThanOrEqual(size.height - KEYBOARD)
  await send.tap()
  await page.getByRole('heading', { name: '本次回答已提交' }).waitFor()
})
