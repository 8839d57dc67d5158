// He has walked towards this light for three years. The sword has no name yet.
#define SNOW .4
#define GAIN .95
const float ZOOM = 1.9, HAZE = .019;
const int LAMPS = 2, SHADOWS = 1, BODIES = 1, TREES = 22;

vec3 him(vec3 p) { return p - vec3(.02, 0, .6 - time * .6); }
Pose pose() { return Pose(.12, .2, .24, time * 4.3, vec3(.27, .86, -.1), .03); }

void aim(out vec3 eye, out vec3 target) {
  eye = vec3(-.3 + .03 * time, 1.2 + .02 * time, 5.2 - .5 * time);
  target = vec3(.03, 1.85, -4. - .4 * time);
}

Lamp lamp(int i) {
  if (i == 0) return Lamp(vec3(.4, 5.2, -17), vec3(1, .7, .34) * 130.);
  return Lamp(vec3(-3, 6, 4), vec3(.3, .5, .45) * 9.);
}

Body body(int i) { return Body(vec3(.02, .98, .6 - time * .6), vec3(.62, 1.18, .62)); }

vec2 build(int who, vec3 p) {
  vec3 q = him(p);
  vec2 scene = vec2(person(q, pose()), 3);
  // Hat and sword.
  float r = length(q.xz);
  add(scene, max(abs(q.y - 1.86 + r * .52) - .012, r - .36) * .8, 4.);
  add(scene, rod(q, vec3(-.24, 1.52, .2), vec3(.26, .78, .2), .018, .014), 5.);
  return scene;
}

vec3 tree(int i) {
  float n = float(i), side = i % 2 == 0 ? 1. : -1.;
  return vec3(side * (1.15 + 2.6 * hash(vec2(n, 1)) * hash(vec2(n, 5))), 0, 2.8 - n * .95);
}

void place(inout Hit hit, Ray ray) {
  wall(hit, ray, vec3(0, 1, 0), 0., 1.);
  for (int i = 0; i < TREES; i++) post(hit, ray, tree(i), .07 + .06 * hash(vec2(i, 3)), 20., 2.);
}

Surface look(float kind, vec3 p, float far, inout vec3 n) {
  if (kind == 1.) {
    float path = smoothstep(.9, .3, abs(p.x + .15 * sin(p.z)));
    float leaves = noise(p.xz * 7.);
    return matt(mix(vec3(.06, .075, .035), vec3(.19, .14, .08), path) * (.5 + leaves));
  }
  if (kind == 2.) {
    float ring = smoothstep(.03, .01, abs(fract(p.y * 1.7 + hash(floor(p.xz * 2.))) - .5));
    return matt(mix(vec3(.1, .15, .06), vec3(.24, .26, .14), ring));
  }
  if (kind == 3.) return matt(dress(him(p), pose(), vec3(.42, .035, .03)));
  return matt(kind == 4. ? vec3(.32, .22, .1) : vec3(.04));
}

/** Light that falls between the crowns. */
vec3 air(Ray ray, float end) {
  float sum = 0., last = min(end, 16.);
  for (int i = 0; i < 8; i++) {
    vec3 p = ray.from + ray.way * last * (float(i) + .5) / 8.;
    vec2 from = (p.xy - vec2(.4, 9.)) / (p.z + 20.);
    float beams = noise(vec2(atan(from.x, from.y) * 26., 2. + time * .04));
    sum += smoothstep(.52, .95, beams) * (1. - .45 * smoothstep(3., 0., p.y));
  }
  return vec3(1, .76, .42) * sum * last * .0065;
}

vec3 sky(vec3 way) {
  vec3 glow = vec3(1.3, .72, .26) * exp(-length(way.xy / max(-way.z, .1) - vec2(.02, .2)) * 3.4);
  return way.z > 0. ? vec3(.03, .05, .04) : glow + vec3(.07, .1, .07);
}
