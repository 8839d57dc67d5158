// The last show. Two of them are not looking at the film.
#define GAIN 1.15
const vec3 EYE = vec3(.25, 1.75, 3.4), LOOK = vec3(.05, 1.62, -4);
const float ZOOM = 2.35, APERTURE = .03, FOCUS = 3.6, HAZE = .012;
const int LAMPS = 3;
// Where they sit and how they lean.
const vec3 GUESTS[5] = vec3[](vec3(-.2, -.1, -.28), vec3(.17, -.1, .14), vec3(-1.05, -1.2, 0), vec3(.95, -2.3, .03), vec3(-1.4, -3.4, 0));

Lamp lamp(int i) {
  if (i == 0) return spot(vec3(1.7, 4.6, 2.6), vec3(.3, 2.5, -7), vec3(.9, .8, 1) * 130., .97);
  if (i == 1) return bulb(vec3(-1.8, 3.4, 4.6), vec3(1, .4, .3) * 5., .4);
  return bulb(vec3(0, 2.3, -5.9), vec3(1, .5, .3) * 20., 1.8);
}

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  float row = clamp(floor(p.z / 1.1 + .5), -3., 1.);
  vec3 seat = vec3(mod(p.x + .31 * mod(row, 2.), .62) - .31, p.y - .48, p.z - row * 1.1 - .12);
  add(scene, box(seat, vec3(.27, .58, .06), .1) * .8, 2.);
  for (int i = 0; i < 5; i++) {
    vec3 q = p - vec3(GUESTS[i].x, 1.14, GUESTS[i].y);
    q.xy = turn(q.xy, GUESTS[i].z);
    float bust = melt(egg(q - vec3(0, .31, 0), vec3(.09, .12, .1)), rod(q, vec3(0, .25, .02), vec3(0, .1, .02), .05, .06), .03);
    if (i % 3 == 0) bust = melt(bust, length(q - vec3(0, .455, .03)) - .05, .02);
    else bust = min(bust, egg(vec3(abs(q.x) - .092, q.y - .29, q.z), vec3(.014, .03, .02)));
    add(scene, melt(bust, rod(vec3(abs(q.x), q.yz), vec3(0, -.02, 0), vec3(.19, -.08, 0), .13, .1), .06), 3.);
  }
  add(scene, box(p - vec3(.2, 2.5, -7), vec3(2.6, 1.55, .05), .02), 4.);
  add(scene, min(3.1 - abs(p.x), p.z + 7.1), 5.);
  return scene;
}

/** What plays: a sun above the sea, and a sail. */
vec3 shown(vec2 p) {
  vec3 film = mix(vec3(1.7, .6, .22), vec3(.2, .1, .3), smoothstep(-.1, 1.2, p.y));
  film = mix(film, vec3(4, 2.4, 1.1), smoothstep(.4, .37, length(p - vec2(0, .2))));
  if (p.y < 0.) film = vec3(.22, .1, .16) + vec3(2.4, 1.1, .4) * smoothstep(.5, 0., abs(p.x) + .3 * noise(p * vec2(4, 30)));
  vec2 sail = p - vec2(-1.15, -.05);
  return sail.y > 0. && sail.x > 0. && sail.x < .36 * (1. - sail.y / .85) ? vec3(.06, .02, .04) : film;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 2.) return matt(vec3(.5, .025, .035));
  if (kind == 3.) return matt(vec3(.035, .02, .025));
  if (kind == 4.) return Surface(vec3(0), shown(p.xy - vec2(.3, 2.15)) * .8, 0., 0.);
  return matt(vec3(.2, .04, .04) * step(-6.9, p.z) * (.5 + .5 * step(.3, fract(p.z))));
}

vec3 sky(vec3 way) { return vec3(.002, .002, .004); }
