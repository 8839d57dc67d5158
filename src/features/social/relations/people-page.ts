interface NumberedPage {
  readonly page: number
  readonly hasMore: boolean
}

/** People come in numbered pages, and whoever asks has the words for a failure. Both as `createPagedList` wants them. */
export async function readPeople<Page extends NumberedPage>(
  reading: Promise<Page>,
): Promise<{ ok: true; data: Page & { nextCursor: number | null } } | { ok: false; error: unknown }> {
  try {
    const page = await reading
    return { ok: true, data: { ...page, nextCursor: page.hasMore ? page.page + 1 : null } }
  } catch (error) {
    return { ok: false, error }
  }
}
