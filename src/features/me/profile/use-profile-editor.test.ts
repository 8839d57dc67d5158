/*
 * Runs the profile editor and its preview on a simulated phone and checks what reaches the server,
 * what the owner is told and which changes survive. Each test gets a new phone, and `openEditor`
 * hands over an editor that has finished loading. Tests then set a fault, switch accounts or open
 * a second editor, and look at the requests sent, the toast or the server's stored profile.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { messages } from '@/platform/messages/message-state'
import { openOwnPhone, type OwnPhone } from '../../../../tests/support/own-phone'
import { useDraftPreview } from './preview/use-draft-preview'
import { draftOfProfile, keepProfileChanges } from './profile-draft'
import { useProfileEditor } from './use-profile-editor'

let phone: OwnPhone
beforeEach(async () => void (phone = await openOwnPhone()))
afterEach(() => {
  phone.close()
  // Drafts outlive an editor on purpose, so without clearing the storage one test's changes could
  // turn up in the next.
  window.localStorage.clear()
})

async function openEditor(options?: Record<string, string>) {
  const { result: editor, show } = phone.open(() => {
    const own = useProfileEditor()
    return { ...own, preview: useDraftPreview(() => own.profile.value?.userId ?? '') }
  }, options)
  // `edit` ignores calls while there is no profile, so a test that didn't wait would change
  // nothing.
  await vi.waitFor(() => expect(editor.status.value).toBe('ready'))
  const rename = (displayName: string): void => editor.edit({ ...editor.draft.value, displayName })
  return { ...editor, show, rename }
}

const said = (): string | undefined => messages.state.toast?.text

it('saves what was changed, and lets go', async () => {
  const editor = await openEditor()
  // The spaces around the name must be gone in the profile that a second editor loads.
  editor.rename(' 晚晚 ')
  await editor.save()
  expect(said()).toBe('个人信息已更新')
  expect(phone.opened).toEqual(['back'])
  expect((await openEditor()).draft.value.displayName).toBe('晚晚')
})

it('keeps what was written when the answer is lost, and saves it again', async () => {
  const editor = await openEditor()
  editor.rename('晚晚')
  // The fault stays until it is cleared, so the first save fails as a whole: the draft and its
  // changed mark remain and the page doesn't go back.
  await phone.fail({ path: '/api/v1/profiles/*', does: 'drop-answer' })
  await editor.save()
  expect([editor.draft.value.displayName, editor.hasChanges.value, phone.opened]).toEqual(['晚晚', true, []])
  await phone.clearFaults()
  await editor.save()
  expect(said()).toBe('个人信息已更新')
})

/**
 * `known` is an entry the editor can read in full; `newer` is one it can't show, which a save must
 * carry along untouched.
 */
const known = { stage: 'high', schoolName: '一中' }
const newer = { school: { id: 7 } }

/** Another version of the app has written them. Gives how they are read. */
async function writeSchools(...education: object[]) {
  const details = { gender: '', birthday: null, region: '', regionCodes: [], tags: [], education }
  const path = `/api/v1/profiles/${getAccountState().getAccountId()}`
  const { request } = getConsumerApiClient()
  await request(path, { method: 'PUT', body: JSON.stringify({ displayName: '林晚', bio: '', details }) })
  // Reads anew at each call, so the same function shows the state after a later save.
  return async () => Object((await request(path)).data).education
}

it('leaves alone the schools that only newer versions can read, also when others are changed', async () => {
  const readSchools = await writeSchools(newer, known)
  const first = await openEditor()
  first.rename('晚晚')
  await first.save()
  expect(await readSchools()).toEqual([newer, known])

  const second = await openEditor()
  // Emptying the list removes only the entry the editor could show; the unreadable one is sent
  // back.
  second.edit({ ...second.draft.value, education: [] })
  await second.save()
  expect(await readSchools()).toEqual([newer])
})

// The columns are the refusing status, the schools stored before, those stored afterwards, the
// number of PUTs and the toast. In the last row only the order of the keys differs from the
// readable form, which counts as the same content, so there is no second PUT.
it.each([
  ['saves without it', 400, [newer, known], [known], 2, '个人信息已更新'],
  ['saves without it', 422, [newer, known], [known], 2, '个人信息已更新'],
  ['saves without it', 400, [{ ...known, id: 7 }], [known], 2, '个人信息已更新'],
  ['sends nothing else', 409, [newer, known], [newer, known], 1, '资料保存失败，请稍后重试'],
  ['sends the same only once', 400, [{ schoolName: '一中', stage: 'high' }], [known], 1, '资料保存失败，请稍后重试'],
])('%s where a server refuses with %i what it has told itself', async (_case, status, told, kept, calls, text) => {
  const readSchools = await writeSchools(...told)
  const editor = await openEditor()
  editor.rename('晚晚')
  // The fault is set after the schools are written and refuses one PUT only, so a second attempt
  // with the readable details gets through.
  await phone.fail({ path: '/api/v1/profiles/*', method: 'PUT', does: 'refuse', status, times: 1 })
  // Writing the schools was a PUT too and must not be counted.
  phone.sent.length = 0
  await editor.save()
  expect([said(), phone.sent.filter((call) => call.startsWith('PUT')).length]).toEqual([text, calls])
  expect(await readSchools()).toEqual(kept)
})

it('asks for the region again where the server takes back no half of one', async () => {
  const editor = await openEditor()
  // Two codes are half a region: the usual form has three or none, and that turns the refusal into
  // a request to choose again.
  editor.edit({ ...editor.draft.value, regionCodes: ['110000', '110100'] })
  await phone.fail({ path: '/api/v1/profiles/*', method: 'PUT', does: 'refuse', status: 400 })
  await editor.save()
  expect(said()).toBe('请重新选择所在地区')
})

it('keeps a draft for whoever wrote it, and shows it to nobody else', async () => {
  const editor = await openEditor()
  editor.rename('晚晚')
  // Signing in anew as the same account leaves the draft alone; a different account makes the next
  // showing empty the editor and load its own profile.
  await phone.signInAs('linwan')
  editor.show()
  expect(editor.draft.value.displayName).toBe('晚晚')
  await phone.signInAs('chenmo')
  editor.show()
  await vi.waitFor(() => expect(editor.draft.value.displayName).toBe('陈默'))
  expect(editor.hasChanges.value).toBe(false)
})

it('has the changes again after the session has ended by itself, and drops them with the page', async () => {
  const open = async () => {
    const page = phone.open(useProfileEditor)
    await vi.waitFor(() => expect(page.result.status.value).toBe('ready'))
    return page
  }
  const page = await open()
  page.result.edit({ ...page.result.draft.value, displayName: '晚晚' })
  // The changes are stored by a watcher that runs after the edit, so it needs its turn before the
  // session ends.
  await flushPromises()
  getConsumerSession().clearSession()
  getAccountState().expire()
  // Closing drops the kept changes only for whoever is signed in. Here the session is already
  // over, so they stay; the close further down happens while signed in and drops them.
  page.close()
  await phone.signInAs('linwan')
  const again = await open()
  expect([again.result.draft.value.displayName, again.result.hasChanges.value]).toEqual(['晚晚', true])
  again.close()
  expect((await open()).result.hasChanges.value).toBe(false)
})

it('has the changes again after the app was closed, beside what was changed elsewhere', async () => {
  const closed = await openEditor()
  closed.edit({ ...closed.draft.value, bio: '写到一半' })
  await flushPromises()
  const elsewhere = await openEditor()
  // This editor has taken up the half-written text as well, so the draft is built from the
  // server's profile to act as an edit made elsewhere.
  elsewhere.edit({ ...draftOfProfile(elsewhere.profile.value!), displayName: '晚晚', bio: '别处写的' })
  await elsewhere.save()
  // The save above made the kept changes be forgotten. They are stored again, against the profile
  // the closed editor had read, as if the app had been closed with them. Both sides changed the
  // bio, hence the toast; only the other one changed the name.
  keepProfileChanges(closed.draft.value, closed.profile.value!)
  const again = await openEditor()
  expect(again.draft.value).toMatchObject({ displayName: '晚晚', bio: '写到一半' })
  expect(said()).toBe('个人信息已在其他位置更新，你的修改已保留，请核对后保存')
})

it('shows strangers’ counts beside the draft, asks once, and ends with the session', async () => {
  const { preview } = await openEditor()
  const count = (): number => phone.sent.filter((call) => call.startsWith('GET /api/v1/profiles/')).length
  // Opening the editor may have sent such requests itself, so only the difference is checked.
  const before = count()
  preview.setOpen(true)
  await vi.waitFor(() => expect(preview.state.value.status).toBe('ready'))
  await preview.loadPremieres(false)
  await preview.loadPremieres(false)
  preview.setOpen(false)
  preview.setOpen(true)
  expect(preview.state.value.profile?.followerCount).toBeGreaterThan(0)
  expect(count() - before).toBe(1)
  expect(phone.sent.filter((call) => call.includes('premiere-hub/public'))).toHaveLength(1)
  await phone.signInAs('chenmo')
  expect(preview.state.value).toMatchObject({ status: 'invalid', error: '登录状态已变化，请返回后重新进入' })
})

it('tells its owner that nobody else may see the profile', async () => {
  const { preview } = await openEditor()
  // Set after the editor is ready, so the refusal meets the preview's request and not the editor's
  // own loading.
  await phone.fail({ path: '/api/v1/profiles/*', does: 'refuse', status: 403 })
  preview.setOpen(true)
  await vi.waitFor(() => expect(preview.state.value.error).toBe('该主页当前对公开访客不可见'))
})
