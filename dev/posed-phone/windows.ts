import type { AppEventModule, NativeWindow, TavloShell, WindowModule, WindowPage, WindowStyle } from '@/platform/shell'
import { APP_CONFIGURATION } from '@/lib/routes/app-configuration'
import stageStyle from './stage.css?inline'

/** A window's frame carries the phone into the page that is loaded in it. */
type WindowFrame = HTMLIFrameElement & { givenShell?: TavloShell }
type Modules = TavloShell['modules']
type Listener = (message: unknown) => void

const HOME: NativeWindow = { id: 'posed-home', show: (onShown) => onShown(), hide() {}, close() {} }

/** In a window that the posed phone has opened: the phone around it. */
export const findGivenShell = (): TavloShell | undefined => (window.frameElement as WindowFrame | null)?.givenShell

/** Lays windows over the app, each with a page of the app in a frame, and carries messages between all of them. */
export function poseWindows(modulesOfApp: () => Modules): { windows: WindowModule; appEvents: AppEventModule } {
  const layer = drawLayer()
  const windows = new Map<string, NativeWindow>([[HOME.id, HOME]])
  const listeners = new Set<{ name: string; listener: Listener; owner: string }>()
  const { id: templateId, path } = APP_CONFIGURATION.feedAdView

  // The phone makes this one with the home page. Nobody ever sees what is in it, so there is nothing in it here.
  windows.set(templateId, {
    ...HOME,
    id: templateId,
    parentId: HOME.id,
    page: { path, defaultFontSize: 16, viewport: 440, host: 'posed', origin: 'posed' },
  })

  const eventsFor = (owner: string): AppEventModule => ({
    emit(name, message) {
      const copy: unknown = structuredClone(message)
      setTimeout(() => {
        for (const entry of Array.from(listeners)) if (entry.name === name) entry.listener(copy)
      })
    },
    on(name, listener) {
      const entry = { name, listener, owner }
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
  })

  function create(id: string, style: WindowStyle, page: WindowPage): NativeWindow {
    const frame: WindowFrame = document.createElement('iframe')
    const own: NativeWindow = {
      id,
      parentId: page.originId,
      page,
      show(onShown) {
        frame.style.visibility = 'visible'
        requestAnimationFrame(onShown)
      },
      hide: () => void (frame.style.visibility = 'hidden'),
      close() {
        frame.remove()
        windows.delete(id)
        for (const entry of Array.from(listeners)) if (entry.owner === id) listeners.delete(entry)
      },
    }
    // The status bar stays with the app's own window.
    const modules = { ...modulesOfApp(), statusBar: undefined, windows: { ...module, own }, appEvents: eventsFor(id) }
    frame.givenShell = { ready: Promise.resolve(), modules }
    frame.src = '/'
    frame.title = id
    Object.assign(frame.style, style, { border: '0', pointerEvents: 'auto' })
    layer.append(frame)
    windows.set(id, own)
    return own
  }

  const module: WindowModule = { own: HOME, find: (id) => windows.get(id), create }
  return { windows: module, appEvents: eventsFor(HOME.id) }
}

/** As large as the app, and below what the phone draws over everything. */
function drawLayer(): ShadowRoot {
  const host = document.createElement('posed-windows')
  host.style.zIndex = '2147482000'
  const root = host.attachShadow({ mode: 'open' })
  root.innerHTML = `<style>${stageStyle}</style>`
  document.body.append(host)
  return root
}
