/*
 * Mounts the player screen on sample props and lets its poster fail twice, to check that the
 * picture comes back after a change of episode and after a change of its address.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import samples from '../../../../../dev/screens/samples/watching'
import PlayerScreen from './PlayerScreen.vue'

it('takes away the picture of an episode that can’t be loaded, until there is another one or its viewer comes back', async () => {
  const props = samples.PlayerScreen.states.full as unknown as InstanceType<typeof PlayerScreen>['$props']
  const session = { ...props.session, episodeIds: [props.session.episodeId, 'next'] }
  const view = mount(PlayerScreen, {
    props: { ...props, session, episodeSwipe: true },
    global: { stubs: { AdjacentOpeningFrame: true, HomeVideoSurface: true } },
  })
  const poster = () => view.find('.episode-card__poster')
  await poster().trigger('error')
  expect(poster().exists()).toBe(false)
  await view.setProps({ session: { ...session, episodeId: 'next' } })
  // The playback prop stays the same on the way to 'next' and back, so only the change of episode
  // can have brought the picture back.
  await view.setProps({ session })
  expect(poster().exists()).toBe(true)
  await poster().trigger('error')
  await view.setProps({ playback: { ...props.playback!, posterUrl: '/other.jpg' } })
  expect(poster().attributes('src')).toBe('/other.jpg')
})
