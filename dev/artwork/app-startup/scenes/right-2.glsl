// Noodles at midnight, for one who came straight from the airport.
#define GAIN 1.05
const vec3 EYE = vec3(-.7, 1.35, 5.2), LOOK = vec3(0, 1.55, 0);
const float ZOOM = 2.15, APERTURE = .035, FOCUS = 5., HAZE = .03;
const int LAMPS = 4;

Lamp lamp(int i) {
  if (i == 0) return bulb(vec3(-.2, 2.15, -.7), vec3(1, .66, .32) * 20., .2);
  if (i == 1) return bulb(vec3(-1.25, 1.95, .55), vec3(1, .12, .05) * 3.2, .2);
  if (i == 2) return bulb(vec3(1.25, 1.95, .55), vec3(1, .12, .05) * 3.2, .2);
  return bulb(vec3(4, 4, 1), vec3(.1, .45, .7) * 9., .3);
}

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  vec3 q = vec3(abs(p.x), p.yz);
  add(scene, box(p - vec3(0, .45, 0), vec3(1.25, .45, .28), .02), 2.);
  add(scene, min(box(q - vec3(1.3, 1.3, -.1), vec3(.05, 1.3, .05), .01), box(p - vec3(0, 1.3, -1.5), vec3(1.35, 1.3, .04), 0.)), 2.);
  vec3 roof = p - vec3(0, 2.62, -.2);
  roof.yz = turn(roof.yz, -.16);
  add(scene, box(roof, vec3(1.65, .05, 1.15), .02), 2.);
  // Bottles on a shelf, bowls on the counter.
  add(scene, box(p - vec3(0, 1.5, -1.36), vec3(1.2, .02, .1), .005), 2.);
  add(scene, max(drum(vec3(mod(p.x, .19) - .095, p.y - 1.62, p.z + 1.36), .04, .09 + .03 * sin(p.x * 31.)), q.x - 1.1) * .8, 7.);
  add(scene, max(drum(vec3(mod(p.x + .1, .42) - .21, p.y - .94, p.z + .05), .075, .04), q.x - 1.1) * .9, 7.);
  // The short curtain, in four pieces.
  float slit = abs(mod(p.x, .6) - .3) - .285;
  add(scene, max(max(abs(p.z - .42 + .03 * sin(p.x * 8.)) - .008, abs(p.y - 2.18) - .24), max(slit, q.x - 1.2)) * .8, 3.);
  add(scene, egg(q - vec3(1.25, 1.95, .6), vec3(.16, .2, .16)), 4.);
  add(scene, person(p - vec3(.29, 0, -.95), .4, 0., 0.), 8.);
  vec3 guest = vec3(p.x + .38, p.y + .2, p.z - .68);
  vec3 other = vec3(p.x - .45, p.y + .23, p.z - .66);
  bool isOther = length(other.xz) < length(guest.xz);
  vec3 seated = guest;
  if (isOther) seated = other;
  add(scene, max(person(seated, .55, 0., isOther ? .3 : 0.), .46 - p.y), isOther ? 6. : 5.);
  add(scene, min(drum(vec3(p.x + .38, p.y - .44, p.z - .68), .17, .03), drum(vec3(p.x - .45, p.y - .44, p.z - .66), .17, .03)), 2.);
  add(scene, min(drum(vec3(p.x + .38, p.y - .2, p.z - .68), .03, .22), drum(vec3(p.x - .45, p.y - .2, p.z - .66), .03, .22)), 2.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) return Surface(vec3(.05, .05, .06), vec3(0), .55 + .4 * smoothstep(.4, .6, clouds(p.xz * 2.)), .07);
  if (kind == 2.) return matt(vec3(.26, .12, .055) * (.7 + .4 * step(.08, fract(p.y * 7.))));
  if (kind == 3.) return Surface(vec3(.6, .03, .03), vec3(.16, .01, .006), 0., 0.);
  if (kind == 4.) return lit(vec3(3., .3, .1) * (1.2 - .5 * abs(sin(p.y * 60.))));
  if (kind == 8.) return matt(dress(p - vec3(.29, 0, -.95), vec3(.75, .7, .62), .4));
  if (kind == 7.) return matt(mix(vec3(.5, .2, .1), vec3(.1, .25, .2), hash(floor(p.xy / .19))));
  return matt(kind == 5. ? vec3(.06, .07, .1) : vec3(.3, .1, .06));
}

vec3 sky(vec3 way) {
  vec2 p = way.xy / -way.z;
  vec3 light = vec3(.012, .02, .04);
  for (int i = 0; i < 18; i++) {
    vec2 at = vec2(hash(vec2(i, 4)) * 1.1 - .45, hash(vec2(i, 5)) * .4 + .05);
    light += (i % 2 == 0 ? vec3(.1, .5, .75) : vec3(1, .4, .15)) * bokeh(p, at, .02 + .02 * hash(vec2(i, 6))) * .4;
  }
  return way.z > 0. ? vec3(.01, .015, .03) : light;
}
