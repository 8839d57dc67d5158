import { decodeCreationProject } from '@/features/create/project/creation-project'

const ROOT = '/api/v1/creation'
const TOLD = ['我想讲讲我外婆，她在灯笼巷修伞。', '每次下雨，她都撑着一把红伞来接我。', '那把伞总是往我这边歪。']

interface Teller {
  call(path: string, body?: object): Promise<Record<string, unknown>>
  /** Says something, and gives the end of the reply. */
  say(chatId: string, text: string, more?: object): Promise<Record<string, unknown>>
}

/** Tells a story in a chat past the page, up to the last of its five assets, or with buttons to one that is still open. */
export async function tellWholeStory(
  { call, say }: Teller,
  chatId: string,
  road: 'talk' | 'buttons',
  openAsset?: string,
): Promise<void> {
  let receipt: Record<string, unknown> = {}
  for (const text of TOLD) receipt = await say(chatId, text)
  if (road === 'buttons') return confirmByButtons(call, openAsset)
  for (let asset = 0; asset < 5; asset += 1) {
    const { currentDeliveryId: deliveryId } = receipt.creationDeliveryState as { currentDeliveryId: string }
    receipt = await say(chatId, '对', { creationDeliveryRef: { deliveryId } })
  }
}

/** Makes and confirms the assets of a story by commands, as buttons do. */
async function confirmByButtons(call: Teller['call'], openAsset?: string): Promise<void> {
  const { loop } = (await call(`${ROOT}/loops?kind=story_direction`)) as {
    loop: { id: string; stateVersion: number; cardRef: { storyId: string }[] }
  }
  const { id, stateVersion, cardRef } = loop
  await call(`${ROOT}/loops/${id}/commands`, { command: 'confirm_object', clientRequestId: 'yes', stateVersion })
  const path = `${ROOT}/stories/${cardRef[0]?.storyId}/creation`
  for (const stage of ['background', 'characters', 'method', 'outline'] as const) {
    for (const action of ['enter', 'confirm']) {
      if (stage === openAsset && action === 'confirm') return
      const project = decodeCreationProject((await call(path)).project)
      const reviewedHash = project?.assets[stage]?.draft?.hash
      const requestId = `${action}-${stage}`
      await call(`${path}/commands`, { requestId, expectedVersion: project?.version, action, stage, reviewedHash })
    }
  }
}
