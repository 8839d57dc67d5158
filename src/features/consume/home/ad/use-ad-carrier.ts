import { nextTick, onBeforeUnmount, reactive } from 'vue'
import { emitAppEvent, onAppEvent } from '@/platform/app-events'
import { writeLog } from '@/platform/log'
import { nativeWindows } from '@/platform/native-windows'
import { onHide, onUnload } from '@/platform/page-host'
import {
  CARRIER_EVENT,
  COMMAND_EVENT,
  decodeCommand,
  TEMPLATE_WINDOW_ID,
  type CarrierEvent,
  type MountCommand,
} from './home-ad-messages'

/** The ad's place among its slides: the work before it, the ad, the work behind it. */
const AD_SLIDE = 1

/** The ad's side of the talk with the home feed, which lies in another window. */
export function useAdCarrier() {
  const windowId = nativeWindows()?.own.id ?? ''
  const state = reactive({
    /** The feed has mounted an ad. */
    active: false,
    /** The window can be seen, so the ad may load. */
    shown: false,
    /** The viewer has swiped off the ad. The slide stays until the feed is there, too. */
    exiting: false,
    pendingIndex: AD_SLIDE,
    session: 0,
    width: 1,
    height: 1,
    hasNext: false,
    previousPoster: null as string | null,
    nextPoster: null as string | null,
  })

  const publish = (event: CarrierEvent): void => emitAppEvent(CARRIER_EVENT, { ...event, windowId })
  const isLive = (): boolean => state.active && !state.exiting

  async function mount({ session, width, height, hasNext, neighbors }: MountCommand): Promise<void> {
    const { previous: previousPoster, next: nextPoster } = neighbors
    Object.assign(state, { shown: false, exiting: false, pendingIndex: AD_SLIDE, active: true })
    Object.assign(state, { session, width, height, hasNext, previousPoster, nextPoster })
    writeInfo(`mount requested session=${session}`)
    await nextTick()
    if (state.active && state.session === session) publish({ type: 'mounted', session })
  }

  function release(): void {
    if (state.active) writeInfo(`ad view unmounted session=${state.session}`)
    Object.assign(state, { active: false, shown: false, exiting: false, previousPoster: null, nextPoster: null })
  }

  function takeCommand(message: unknown): void {
    const command = decodeCommand(message)
    if (command?.windowId !== windowId || windowId === TEMPLATE_WINDOW_ID) return
    if (command.type === 'ping') return publish({ type: 'ready' })
    if (command.type === 'mount') return void mount(command)
    if (command.session !== state.session) return
    if (command.type === 'release') return release()
    if (!isLive()) return
    state.shown = true
    writeInfo(`visible activate session=${state.session}`)
  }

  const stopListening = onAppEvent(COMMAND_EVENT, takeCommand)
  function end(): void {
    release()
    stopListening()
  }
  onHide(release)
  onUnload(end)
  onBeforeUnmount(end)
  publish({ type: 'ready' })

  return {
    state,
    /** The viewer moves to another slide. */
    change(index: number): void {
      if (!isLive()) return
      state.pendingIndex = index
      publish({ type: 'swipe-change', session: state.session })
      writeInfo(`native swipe change current=${index} session=${state.session}`)
    },
    /** The slides have come to rest. */
    finish(): void {
      const { pendingIndex: index, session } = state
      if (!isLive() || index === AD_SLIDE) return
      writeInfo(`native swipe finished current=${index} session=${session}`)
      publish({ type: 'swipe-finished', session })
      Object.assign(state, { exiting: true, shown: false })
      publish({ type: 'exit', session, direction: index === 0 ? -1 : 1 })
    },
    loaded({ session }: { session: number }): void {
      if (!isLive() || session !== state.session) return
      writeInfo(`load session=${session}`)
      publish({ type: 'loaded', session })
    },
    failed({ session, code }: { session: number; code: string }): void {
      if (!isLive() || session !== state.session) return
      writeInfo(`error code=${code}`)
      publish({ type: 'error', session, code })
    },
  }
}

function writeInfo(text: string): void {
  writeLog({ level: 'info', source: 'pages/consume/home-ad-carrier', message: `[home-ad-item] ${text}` })
}
