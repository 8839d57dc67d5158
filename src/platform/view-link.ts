import { onMounted, onScopeDispose } from 'vue'
import { usePage } from './page-host'
import { createPageScope, type PageScope } from './page-scope'
import { shellModule } from './shell'

export type { PageScope }

/** Held by the component. Only plain data crosses; it is copied when it is set. */
export interface ViewLink<Watched> {
  set<Name extends keyof Watched>(name: Name, value: Watched[Name]): void
  close(): void
}

export interface ViewModule<Watched> {
  /** Called once for every value that was set, in order: none is merged with the next. */
  change<Name extends keyof Watched>(name: Name, next: Watched[Name], previous?: Watched[Name]): void
  destroy(): void
}

/** Given to the module. */
export interface ViewContext<Calls> {
  /** False when the component is gone. */
  call<Name extends keyof Calls>(method: Name, record: Calls[Name]): boolean
  page: PageScope
}

/**
 * Joins a component to the code that drives its page's view. Neither can tell whether the other runs in the same process,
 * so every delivery is a later task. The module starts when the component is mounted, and ends with it.
 */
export function useViewModule<Watched, Calls>(
  start: (context: ViewContext<Calls>) => ViewModule<Watched>,
  calls: { [Name in keyof Calls]: (record: Calls[Name]) => void },
): ViewLink<Watched> {
  const page = createPageScope(usePage())
  const latest: Partial<Watched> = {}
  const waiting: Array<() => void> = []
  let module: ViewModule<Watched> | undefined
  let isOpen = true

  onMounted(() => {
    if (!isOpen) return
    module = start({ call, page })
    waiting.splice(0).forEach(deliverLater)
  })
  onScopeDispose(close)

  function call<Name extends keyof Calls>(method: Name, record: Calls[Name]): boolean {
    if (!isOpen) return false
    const copy = structuredClone(record)
    deliverLater(() => isOpen && calls[method](copy))
    return true
  }

  function set<Name extends keyof Watched>(name: Name, value: Watched[Name]): void {
    if (!isOpen) return
    const previous = latest[name]
    const next = structuredClone(value)
    latest[name] = next
    const deliver = (): void => module?.change(name, next, previous)
    if (module) deliverLater(deliver)
    else waiting.push(deliver)
  }

  function close(): void {
    isOpen = false
    module?.destroy()
    module = undefined
    page.dispose()
  }

  return { set, close }
}

const tasks: Array<() => void> = []
let port: MessagePort | undefined

/** Messages of one port arrive in order and, unlike timers, without a least delay. */
function deliverLater(deliver: () => void): void {
  const delayMs = shellModule('viewDelivery')?.delayMs ?? 0
  if (delayMs > 0) {
    setTimeout(deliver, delayMs)
    return
  }
  tasks.push(deliver)
  port ??= openPort()
  port.postMessage(null)
}

function openPort(): MessagePort {
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => tasks.shift()?.()
  return port2
}
