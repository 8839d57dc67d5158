/*
 * Checks what an avatar shows once its picture has failed, and that a failure counts only for the
 * current picture.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import UserAvatar from './UserAvatar.vue'
import { DEFAULT_AVATAR_PATH } from '@/lib/avatar-fallback'

const sources = (avatar: ReturnType<typeof mount>) => avatar.findAll('img').map((img) => img.attributes('src'))

// 林晚 is reduced to its first character, while 用户1234 gets the default picture instead of a letter.
// With `retainLoadedImage` even 林晚 gets the default picture.
it.each([
  { displayName: '林晚', retainLoadedImage: false, text: '林', pictures: [] },
  { displayName: '用户1234', retainLoadedImage: false, text: '', pictures: [DEFAULT_AVATAR_PATH] },
  { displayName: '林晚', retainLoadedImage: true, text: '', pictures: [DEFAULT_AVATAR_PATH] },
])('stands in for a broken picture: %o', async ({ text, pictures, ...props }) => {
  const avatar = mount(UserAvatar, { props: { ...props, src: 'broken.png' } })
  await avatar.find('img[src="broken.png"]').trigger('error')
  expect(avatar.text()).toBe(text)
  expect(sources(avatar)).toEqual(pictures)
  expect(avatar.emitted('error')).toEqual([['broken.png']])
})

it("does not take the old picture's late failure for the new one's", async () => {
  const avatar = mount(UserAvatar, { props: { displayName: '林晚', src: 'old.png' } })
  // Kept from before the change, so the late error can be sent to the element that showed the old
  // picture.
  const old = avatar.find('img').element
  await avatar.setProps({ src: 'new.png' })
  old.dispatchEvent(new Event('error'))
  await avatar.vm.$nextTick()
  expect(sources(avatar)).toEqual(['new.png'])
  expect(avatar.emitted('error')).toBeUndefined()
})
