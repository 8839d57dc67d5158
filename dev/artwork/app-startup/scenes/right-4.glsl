// Two red lights in the forest. He did not look back.
#define GAIN 1.2
const vec3 EYE = vec3(.3, 1.35, 7.2), LOOK = vec3(0, 1.75, 0);
const float ZOOM = 1.75, APERTURE = .04, FOCUS = 7., HAZE = .05;
const int LAMPS = 5;

Lamp lamp(int i) {
  if (i < 2) return spot(vec3(i == 0 ? -.62 : .62, .72, -2.7), vec3(i == 0 ? -.9 : .9, .9, -20), vec3(1, .88, .66) * 260., .93);
  if (i == 4) return bulb(vec3(-1.5, 9, -19), vec3(.36, .6, 1) * 420., .6);
  return bulb(vec3(i == 2 ? -.68 : .68, .82, 1.78), vec3(1, .04, .015) * .8, .14);
}

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y + .05 * noise(p.xz * 3.) * step(1.9, abs(p.x)), 1);
  vec3 q = p - vec3(0, 0, -.5);
  float car = box(q - vec3(0, .66, 0), vec3(.88, .3, 2.15), .16);
  car = melt(car, box(q - vec3(0, 1.12, .1), vec3(.66 - .16 * (q.y - 1.1), .33, 1.05 - .7 * (q.y - 1.1)), .14), .1);
  add(scene, car * .9, 2.);
  add(scene, drum(vec3(abs(q.x) - .76, abs(q.z) - 1.35, q.y - .32).xzy.yxz, .3, .1), 3.);
  add(scene, box(vec3(abs(q.x) - .66, q.y - .8, q.z - 2.13), vec3(.15, .06, .04), .02), 4.);
  // Trunks on both sides, each in a place of its own.
  vec2 cell = floor(p.xz / 1.7), wood = p.xz - (cell + .5) * 1.7 - (vec2(hash(cell), hash(cell + 5.)) - .5) * .9;
  float trunk = length(wood) - .1 - .1 * hash(cell + 3.) + .006 * p.y;
  if (abs((cell.x + .5) * 1.7) < 2.5) trunk = .6;
  add(scene, min(trunk, .6) * .8, 5.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) return Surface(vec3(.05, .055, .05), vec3(0), abs(p.x) < 2.1 ? .5 : 0., .1);
  if (kind == 2.) {
    bool isGlass = p.y > 1.12 && p.y < 1.36 && n.z > .3;
    return Surface(isGlass ? vec3(.02) : vec3(.07, .08, .1), vec3(0), .7, .03);
  }
  if (kind == 4.) return lit(vec3(12, .5, .16));
  return matt(kind == 3. ? vec3(.01) : vec3(.1, .08, .07) * (.6 + .6 * noise(p.xy * vec2(30, 3))));
}

vec3 sky(vec3 way) { return mix(vec3(.1, .16, .21), vec3(.02, .035, .07), clamp(way.y * 1.6, 0., 1.)); }
