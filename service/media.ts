import { samplePeople } from './people'
import { drawPortrait } from './portraits'
import { Refusal } from './replies'
import type { Routes } from './router'

export const mediaRoutes: Routes = {
  'GET /media/portraits/:name.svg': ({ params }) => {
    const person = samplePeople.find(({ signInName }) => signInName === params.name)
    if (!person) throw new Refusal(404, 'not_found')
    const headers = { 'Content-Type': 'image/svg+xml', 'Access-Control-Allow-Origin': '*' }
    return new Response(drawPortrait(person.look), { headers })
  },
}
