/** A creation as the server tells it. */
export const creation = (more: object = {}) => ({
  id: 'creation',
  owner_id: 'owner',
  work_id: 'work',
  version_id: 'version',
  origin: 'mine',
  title: '雨停之前',
  revision: 1,
  state: 'waiting',
  draft: { item_ref: null, comment: '', pending: null },
  items: [],
  requirements: null,
  assembly: null,
  adoption: { state: 'open', issue_code: null },
  ...more,
})
