import { expect, it } from 'vitest'
import { openWizard, type OpenedWizard } from './support/promo-wizard'

async function openCharacter(sameAs?: OpenedWizard): Promise<OpenedWizard> {
  const app = await openWizard(sameAs)
  if (!sameAs) await app.service.call('POST', '/dev/promos', { pace: 0.2 })
  await app.begin()
  await app.page.getByRole('region', { name: '确认角色资产' }).waitFor()
  return app
}

it('gives a character somebody of the library, who is still there when the app was closed', async () => {
  const first = await openCharacter()
  await first.named('预览人物沈舟').tap()
  await first.named('选择该人物').tap()
  await first.page.getByText('已确认', { exact: true }).first().waitFor()

  const { page, named } = await openCharacter(first)
  await page.getByText('已确认', { exact: true }).first().waitFor()
  expect(await named('预览人物沈舟').getAttribute('aria-pressed')).toBe('true')
})

it('completes a person in the ages that a character needs', async () => {
  const { page, named } = await openCharacter()
  await named('预览人物建国').tap()
  await named('补齐本片所需时期').tap()
  await named('选择该人物').tap({ timeout: 20_000 })
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // In this story they go by the character's name.
  await expect.poll(() => named('预览人物沈砚').getAttribute('aria-pressed')).toBe('true')
})
