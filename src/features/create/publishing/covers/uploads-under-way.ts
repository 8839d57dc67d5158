/** By work. An upload goes on when its editor is closed. */
const uploads = new Map<string, Promise<unknown>>()

/** Every editor notes its upload here: the next one of the same work waits for it, and nothing is handed in with the old cover. */
export function noteCoverUpload<Result>(assetId: string, upload: Promise<Result>): Promise<Result> {
  const forget = (): void => void (uploads.get(assetId) === upload && uploads.delete(assetId))
  uploads.set(assetId, upload)
  upload.then(forget, forget)
  return upload
}

/** Ask before you read the work: the upload may end meanwhile. */
export const findCoverUpload = (assetId: string): Promise<unknown> | undefined => uploads.get(assetId)
