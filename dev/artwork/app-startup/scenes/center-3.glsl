// Lanterns on a river, one for everybody who is missed.
#define GAIN 1.05
const vec3 EYE = vec3(-.1, 1.7, 5.4), LOOK = vec3(-.1, .98, 0);
const float ZOOM = 1.85, APERTURE = .04, FOCUS = 4.7, HAZE = .02;
const int LAMPS = 5;
const vec3 LIGHTS[10] = vec3[](vec3(-.55, 0, 2.3), vec3(-.05, 0, .95), vec3(-.95, 0, .3), vec3(-.35, 0, -1.3), vec3(-1.6, 0, -2.4), vec3(.25, 0, -3.6), vec3(-.9, 0, -5), vec3(1.2, 0, -6.5), vec3(-.2, 0, -9), vec3(-2.4, 0, -8));
// The next one, still in her hands.
const vec3 HELD = vec3(.34, 1.12, .72);

Lamp lamp(int i) {
  if (i == 4) return bulb(HELD, vec3(1, .42, .12) * 1.5, .15);
  return bulb(LIGHTS[i] + vec3(0, .17, 0), vec3(1, .42, .12) * 1.6, .22);
}

vec3 mourner(vec3 p) {
  p -= vec3(.66, .12, .7);
  p.xz = turn(p.xz, -1.25);
  return p;
}

float lantern(vec3 p, float size) { return box(p, vec3(vec2(.115 + .15 * p.y) * size, .14 * size).xzy, .02); }

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  for (int i = 0; i < 10; i++) {
    vec3 q = p - LIGHTS[i];
    q.xz = turn(q.xz, float(i) * .8);
    add(scene, lantern(q - vec3(0, .17, 0), 1.) * .95, 2.);
    add(scene, box(q - vec3(0, .015, 0), vec3(.17, .02, .17), .01), 3.);
  }
  add(scene, box(p - vec3(1.75, .06, .7), vec3(1.4, .06, .5), .02), 3.);
  add(scene, drum(vec3(p.x - .5, p.y, abs(p.z - .7) - .4), .05, .3), 3.);
  vec3 q = mourner(p);
  add(scene, person(q, .3, .03, .3), 4.);
  add(scene, rod(vec3(abs(q.x), q.yz), vec3(.2, 1.1, 0), vec3(.08, .98, -.26), .045, .03), 4.);
  add(scene, lantern(p - HELD, .8) * .95, 2.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) {
    n = waves(p, .09);
    return Surface(vec3(.006, .01, .02), vec3(0), 1., .02);
  }
  float up = p.y > .6 ? p.y - HELD.y + .17 : p.y;
  if (kind == 2.) return lit(mix(vec3(3.4, 1.35, .3), vec3(1.5, .35, .06), smoothstep(.05, .32, up)));
  if (kind == 3.) return matt(vec3(.09, .06, .05));
  return matt(dress(mourner(p), vec3(.6, .03, .04), .3));
}

vec3 sky(vec3 way) {
  float hills = .05 + .12 * clouds(vec2(way.x / -way.z * 3. + 4., 1));
  vec3 dusk = mix(vec3(.3, .1, .1), vec3(.02, .032, .09), smoothstep(.0, .36, way.y));
  return mix(vec3(.012, .014, .035), dusk, smoothstep(hills, hills + .008, way.y));
}
