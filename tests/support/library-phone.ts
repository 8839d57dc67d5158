import { getConsumerSession } from '@/api/consumer-auth'
import type { LibraryAsset } from '@/features/me/library/library-records'
import type { FaultOrder } from '../../service/fault-orders'
import { findSamplePerson } from '../../service/people'
import { openCreationPhone } from './creation-phone'

const LIBRARY = '/api/v2/me/asset-library'

/** A phone in the hands of somebody with an asset library, and a local back end of its own. Close it. */
export async function openLibraryPhone(as = 'linwan') {
  const phone = await openCreationPhone('buttons', as)

  /** Asks the back end past the app. */
  async function read<Reply>(path: string): Promise<Reply> {
    const headers = { Authorization: `Bearer ${getConsumerSession().getAccessToken()}` }
    return (await fetch(`http://localhost${LIBRARY}${path}`, { headers })).json() as Promise<Reply>
  }
  const readKind = async (kind: string): Promise<LibraryAsset[]> => {
    const all: LibraryAsset[] = []
    for (let cursor: string | null = ''; cursor !== null;) {
      const path = `/assets?kind=${kind}&archived=true${cursor && `&cursor=${cursor}`}`
      const page: { items: LibraryAsset[]; next_cursor: string | null } = await read(path)
      all.push(...page.items)
      cursor = page.next_cursor
    }
    return all
  }
  return {
    ...phone,
    ownerId: findSamplePerson(as)?.userId ?? '',
    readKind,
    /** How often the app has asked for what begins with the path. */
    asked: (path: string): number => phone.sent.filter((call) => call.path.startsWith(LIBRARY + path)).length,
    fail: (fault: FaultOrder) => phone.call('/dev/faults', { ...fault, path: LIBRARY + fault.path }),
    hold: (isHeld: boolean) => phone.call('/dev/library', { isHeld }),
  }
}
export type LibraryPhone = Awaited<ReturnType<typeof openLibraryPhone>>
