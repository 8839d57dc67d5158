/*
 * One person changes their privacy settings while another has their profile open, both on the same
 * service. The visitor's page then has to obey each choice.
 */
import { expect, it } from 'vitest'
import { findSamplePerson } from '../service/people'
import { openApp } from './support/app'
import { seeInPassing } from './support/passing-words'

it('holds for others at once what somebody has decided about their privacy', async () => {
  const own = await openApp({ as: 'linwan', path: '/pages/me/privacy-settings' })
  const path = `/pages/consume/user-profile?userId=${findSamplePerson('linwan')?.userId ?? ''}`
  const { page: visitor } = await openApp({ as: 'xiaoman', path, meets: own })
  // Waits until the row names the new choice, so that the visitor does not act before the setting
  // is shown as changed.
  const decide = async (what: string, choice: string) => {
    await own.page.getByRole('button', { name: what }).tap()
    await own.page.getByRole('radio', { name: choice }).tap()
    await own.page.getByRole('button', { name: `${what} ${choice}` }).waitFor()
  }
  await decide('谁可以给我发私信', '不允许任何人')
  const write = visitor.getByRole('button', { name: '私信' })
  // The visitor has not reloaded, so the refusal has to come with the tap.
  await seeInPassing(visitor, '对方的隐私设置暂不允许你发送私信', () => write.tap())

  await decide('谁可以看我的主页', '仅自己')
  await visitor.reload()
  await visitor.getByText('用户不存在或资料不可用').waitFor()
  expect(await visitor.getByText('林晚').count()).toBe(0)
})
