/** A promo video as the server sends it to its owner "lin": finished, and not handed in yet. */
export const sampleVideo = (changes: object = {}): object => ({
  ...{ assetId: 'v1', title: '先导预告', ownerUserId: 'lin', draftSequence: 3, declaredAiUsage: 'yes' },
  ...{ coverMediaId: 'c1', coverUrl: '/c1.jpg', coverLabel: 'AI 封面', reviewStatus: 'draft', releaseId: null },
  ...{ vodState: 'ready', assetUrl: 'https://media.test/v1.mp4', finalCutState: 'confirmed', finalCutMediaId: 'cut' },
  ...{ originalStory: { state: 'unbound' }, mediaGeneration: 1, vodAttempt: 1, ...changes },
})
