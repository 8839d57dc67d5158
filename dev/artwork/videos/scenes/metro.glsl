// Line 9 dreams of the sea. Tonight somebody forgot to get off.
#define GAIN .9
const float ZOOM = 1.75, HAZE = .012;
const int LAMPS = 3, SHADOWS = 0, BODIES = 1;

Pose pose() { return Pose(.62, 0., 0., 0., vec3(.24, 1.82 + .01 * sin(time * 2.), -.12), 0.); }

vec3 him(vec3 p) {
  p -= vec3(-.12, 0, .2);
  p.xy = turn(p.xy, .02 * sin(time * 1.3));
  p.xz = turn(p.xz, -.35 - .03 * time);
  return p;
}

void aim(out vec3 eye, out vec3 target) {
  eye = vec3(.12 + .02 * sin(time * 1.3), 1.42, 4.6 - .12 * time);
  target = vec3(-.03, 1.38, -4);
}

Lamp lamp(int i) {
  if (i == 2) return Lamp(vec3(-1.5, 1.5, -1.5 + sin(time * .6)), vec3(.08, .5, .6) * 3.6);
  return Lamp(vec3(0, 2.25, 1. - 5. * float(i)), vec3(.9, .85, .7) * .9);
}

Body body(int i) { return Body(vec3(-.12, 1., .2), vec3(.6, 1.22, .6)); }

vec2 build(int who, vec3 p) {
  vec3 q = him(p);
  vec2 scene = vec2(person(q, pose()), 3);
  add(scene, box(q - vec3(0, 1.16, .22), vec3(.15, .2, .07), .05), 4.);
  return scene;
}

void place(inout Hit hit, Ray ray) {
  wall(hit, ray, vec3(0, 1, 0), 0., 1.);
  wall(hit, ray, vec3(0, -1, 0), -2.4, 2.);
  wall(hit, ray, vec3(1, 0, 0), -1.4, 5.);
  wall(hit, ray, vec3(-1, 0, 0), -1.4, 5.);
  wall(hit, ray, vec3(0, 0, 1), -14., 6.);
  for (int i = 0; i < 2; i++) {
    float side = i == 0 ? 1. : -1.;
    block(hit, ray, vec3(side * 1.2, .42, -6), vec3(.24, .05, 9.2), 7.);
    block(hit, ray, vec3(side * 1.34, .7, -6), vec3(.05, .25, 9.2), 7.);
    block(hit, ray, vec3(side * .75, 2.02, -6), vec3(.012, .012, 9.5), 8.);
  }
  for (int i = 0; i < 5; i++) post(hit, ray, vec3(i % 2 == 0 ? .82 : -.82, 0, 1.2 - 2.6 * float(i)), .018, 2.4, 8.);
}

/** What swims past: light from above, and something very large. */
vec3 sea(vec2 p, float side) {
  p.x += time * .55;
  vec3 water = mix(vec3(.01, .09, .16), vec3(.1, .62, .68), smoothstep(.7, 2.2, p.y));
  float rays = noise(vec2(p.x * 1.6 + p.y * .7 + time * .15, 3.)) * noise(vec2(p.x * 3.1 + p.y * 1.3 - time * .2, 8.));
  water += vec3(.25, .8, .75) * rays * smoothstep(.6, 2.1, p.y);
  vec2 whale = (p - vec2(side > 0. ? -5.2 : 1.2, 1.45 + .06 * sin(p.x * 2. + time))) / vec2(1.5, .28);
  float back = length(vec2(whale.x, whale.y * (1. + 1.6 * smoothstep(-.1, 1., whale.x))));
  float tail = length((whale - vec2(1.12, .3 * sin(time))) / vec2(.16, .75));
  water = mix(water, vec3(.01, .05, .1), smoothstep(1.05, .95, min(back, tail)));
  vec2 cell = floor(p * vec2(2.6, 5.)), f = fract(p * vec2(2.6, 5.)) - .5;
  float fish = step(.82, hash(cell)) * smoothstep(.14, .1, length(f * vec2(.55, 1.6)));
  return water + vec3(.7, .5, .25) * fish * .8;
}

Surface look(float kind, vec3 p, float far, inout vec3 n) {
  if (kind == 1.) {
    n = normalize(n + vec3(noise(p.xz * 11.) - .5, 0, noise(p.zx * 11.) - .5) * .015);
    return Surface(vec3(.09, .1, .11) * (.8 + .4 * hash(floor(p.xz * 30.))), vec3(0), .5);
  }
  if (kind == 2.) {
    float strip = smoothstep(.02, .0, abs(abs(p.x) - .42) - .07) * step(.06, abs(fract(p.z * .5) - .5));
    return Surface(vec3(.3, .32, .33), vec3(1.3, 1.2, .95) * strip, 0.);
  }
  if (kind == 5.) {
    vec2 q = vec2(abs(fract(p.z / 2.6) - .5) * 2.6, p.y - 1.48);
    float soft = .004 + .002 * far, pane = smoothstep(soft, -soft, max(q.x - 1.02, abs(q.y) - .42));
    return Surface(vec3(.36, .38, .4) * (1. - pane), sea(vec2(p.z * sign(-p.x), p.y), p.x) * 1.3 * pane, .12);
  }
  if (kind == 6.) return Surface(vec3(.3), abs(p.x) < .45 && abs(p.y - 1.25) < .7 ? vec3(.05, .3, .36) : vec3(0), 0.);
  if (kind == 3.) return matt(dress(him(p), pose(), vec3(.1, .12, .2)));
  if (kind == 4.) return matt(vec3(.6, .3, .05));
  if (kind == 7.) return matt(vec3(.03, .2, .24));
  return Surface(vec3(.4, .4, .36), vec3(0), .5);
}

vec3 air(Ray ray, float end) { return vec3(0); }
vec3 sky(vec3 way) { return vec3(.05, .085, .1); }
