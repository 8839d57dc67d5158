// Lanterns on a river, one for everybody who is missed.
#define GAIN 1.15
const float ZOOM = 1.75, HAZE = .016;
const int LAMPS = 4, SHADOWS = 0, BODIES = 1, LANTERNS = 11;
const vec3 START[LANTERNS] = vec3[](vec3(-.1, 0, 1.4), vec3(-1.1, 0, .5), vec3(.0, 0, -1.1), vec3(-1.5, 0, -2.6), vec3(-.45, 0, 2.9), vec3(.35, 0, -3.6), vec3(-.8, 0, -5), vec3(1.4, 0, -6.5), vec3(-.2, 0, -9), vec3(-2.6, 0, -8), vec3(1.1, 0, -12));

const Pose SENDING = Pose(.2, .32, 0., 0., vec3(.1, 1.12, -.3), .12);

vec3 lantern(int i) {
  vec3 at = START[i] + vec3(-.06, 0, -.13) * time;
  float turn = float(i) * 1.7;
  return at + vec3(.05 * sin(time * .8 + turn), .012 * sin(time * 2. + turn), 0);
}

vec3 her(vec3 p) {
  p -= vec3(.62, .16, .7);
  p.xz = turn(p.xz, .85);
  return p;
}

void aim(out vec3 eye, out vec3 target) {
  eye = vec3(-.15 - .02 * time, 1.55 + .035 * time, 5.6 - .05 * time);
  target = vec3(-.12, 1.02, 0);
}

Lamp lamp(int i) {
  float flicker = 1. + .12 * sin(time * 7. + float(i) * 2.) * sin(time * 4.3);
  return Lamp(lantern(i) + vec3(0, .24, 0), vec3(1, .42, .12) * 1.7 * flicker);
}

Body body(int i) { return Body(vec3(.6, 1., .7), vec3(.55, 1.05, .55)); }
vec2 build(int who, vec3 p) { return vec2(person(her(p), SENDING), 3); }

void place(inout Hit hit, Ray ray) {
  wall(hit, ray, vec3(0, 1, 0), 0., 1.);
  for (int i = 0; i < LANTERNS; i++) {
    vec3 at = lantern(i);
    block(hit, ray, at + vec3(0, .17, 0), vec3(.13, .15, .13), 2.);
    block(hit, ray, at + vec3(0, .015, 0), vec3(.18, .02, .18), 4.);
  }
  block(hit, ray, vec3(1.75, .08, .7), vec3(1.45, .08, .5), 5.);
  for (int i = 0; i < 2; i++) post(hit, ray, vec3(.42, -.2, .3 + .8 * float(i)), .05, .5, 5.);
}

Surface look(float kind, vec3 p, float far, inout vec3 n) {
  if (kind == 1.) {
    n = normalize(mix(n, waves(p, .12), 1. / (1. + far * .06)));
    return Surface(vec3(.006, .01, .02), vec3(0), 1.);
  }
  if (kind == 2.) {
    vec3 paper = mix(vec3(3.4, 1.35, .3), vec3(1.5, .35, .06), smoothstep(.05, .32, p.y));
    return lit(paper * (.85 + .15 * sin(time * 6. + p.x * 9.)));
  }
  if (kind == 3.) return matt(dress(her(p), SENDING, vec3(.6, .03, .04)));
  return matt(kind == 4. ? vec3(.09, .05, .03) : vec3(.1, .07, .06) * (.6 + .4 * step(.06, fract(p.x * 5.))));
}

vec3 air(Ray ray, float end) { return vec3(0); }

vec3 sky(vec3 way) {
  vec3 dusk = mix(vec3(.34, .11, .12), vec3(.02, .032, .09), smoothstep(.0, .34, way.y));
  float moon = length(way.xy / -way.z - vec2(-.15, .34));
  if (way.z < 0.) dusk += vec3(.9, .78, .6) * smoothstep(.032, .029, moon) + vec3(.12, .1, .12) * exp(-moon * 9.);
  dusk = mix(dusk, vec3(.05, .03, .07), hills(way, .17, 3.));
  return mix(dusk, vec3(.014, .014, .035), hills(way, .1, 8.));
}
