// A boat in the fog before sunrise.
#define GAIN 1.
const vec3 EYE = vec3(0, 1.5, 8), LOOK = vec3(0, 1.35, 0);
const float ZOOM = 2.5, APERTURE = .03, FOCUS = 8., HAZE = .02;
const int LAMPS = 2;

Lamp lamp(int i) {
  if (i == 0) return bulb(vec3(1.02, .98, .1), vec3(1, .45, .15) * 2.4, .1);
  return bulb(vec3(-6, 9, -14), vec3(1, .8, .65) * 160., 2.);
}

vec3 boatman(vec3 p) { return vec3(turn(p.xz - vec2(-.5, 0), -1.2), p.y).xzy - vec3(0, .2, 0); }

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  float bend = .13 * p.x * p.x;
  float hull = box(p - vec3(0, .1 + bend, 0), vec3(1.5, .13, .36 * (1. - .3 * p.x * p.x)), .04);
  add(scene, hull * .55, 2.);
  add(scene, person(boatman(p), .4, .05, 0.), 3.);
  vec3 hat = p - vec3(-.5, 1.87, 0);
  add(scene, max(length(hat.xz) * .45 + hat.y - .12, -hat.y - .02) * .9, 2.);
  add(scene, rod(p, vec3(-.95, -.3, .35), vec3(-.12, 2.35, -.1), .018, .014), 2.);
  add(scene, rod(p, vec3(1.1, .3, .1), vec3(1.02, 1.15, .1), .014, .01), 2.);
  add(scene, length(p - vec3(1.02, .98, .1)) - .085, 4.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) {
    n = waves(p * .8, .05);
    return Surface(vec3(.1, .13, .14), vec3(0), 1., .02);
  }
  if (kind == 2.) return matt(vec3(.055, .04, .035));
  if (kind == 3.) return matt(dress(boatman(p), vec3(.5, .035, .04), .4));
  return lit(vec3(7, 3, .9));
}

vec3 sky(vec3 way) {
  vec2 p = way.xy / max(-way.z, .05);
  vec3 fog = mix(vec3(.62, .56, .52), vec3(.24, .31, .36), smoothstep(0., .55, p.y));
  for (int i = 3; i > 0; i--) {
    float far = float(i), top = .02 + .055 * far + .17 * (clouds(vec2(p.x * (5. - far) * 1.3 + far * 7., far)) - .5) * far * .7;
    fog = mix(fog, mix(vec3(.6, .56, .53), vec3(.16, .22, .26), (1.1 - .28 * far) * smoothstep(-.02, .2, p.y + .06)), smoothstep(.008, -.008, p.y - top));
  }
  fog += vec3(.9, .45, .25) * exp(-length(p - vec2(-.16, .1)) * 9.) * .5;
  return way.z > 0. ? vec3(.3, .34, .38) : fog;
}
