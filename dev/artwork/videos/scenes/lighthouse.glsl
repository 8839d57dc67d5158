// The light turns every eight seconds. On the eighth night somebody answers.
#define GAIN 1.15
const float ZOOM = 1.7, HAZE = .006;
const int LAMPS = 3, SHADOWS = 0, BODIES = 1;

const vec3 TOP = vec3(3.1, 6.15, -7.5);

vec3 lightWay() { return normalize(vec3(sin(time * .7854 + 2.6), -.03, cos(time * .7854 + 2.6))); }

const Pose WATCHING = Pose(.35, .18, 0., 0., vec3(.3, 1.12, -.22), .02);

vec3 her(vec3 p) {
  p -= vec3(-1.05, .78, .4);
  p.xz = turn(p.xz, -.6);
  return p;
}

void aim(out vec3 eye, out vec3 target) {
  eye = vec3(-1.6 + .05 * time, 2.1, 6.6 - .06 * time);
  target = vec3(.35, 2.55, -4);
}

Lamp lamp(int i) {
  if (i == 0) return Lamp(vec3(-.82, 1.72, .02), vec3(1, .5, .2) * 1.4 * (1. + .1 * sin(time * 8.) * sin(time * 5.)));
  if (i == 1) return Lamp(TOP, vec3(1, .82, .5) * 9.);
  return Lamp(vec3(-14, 14, -6), vec3(.35, .5, .9) * 90.);
}

Body body(int i) { return Body(vec3(-1.05, 1.65, .4), vec3(.55, 1.1, .55)); }

vec2 build(int who, vec3 p) {
  vec3 q = her(p);
  vec2 scene = vec2(person(q, WATCHING), 3);
  add(scene, box(q - vec3(.3, .96, -.24), vec3(.055, .085, .055), .02), 6.);
  return scene;
}

void place(inout Hit hit, Ray ray) {
  wall(hit, ray, vec3(0, 1, 0), 0., 1.);
  // Rocks are balls that the sea has rounded.
  ball(hit, ray, vec3(-1.3, -2.25, .3), 3.05, 2.);
  ball(hit, ray, vec3(-4.6, -2.6, -1.5), 3.6, 2.);
  ball(hit, ray, vec3(3.4, -4.3, -7.8), 5.6, 2.);
  ball(hit, ray, vec3(6.9, -3.2, -6.5), 4.4, 2.);
  post(hit, ray, vec3(TOP.x, 1., TOP.z), .62, 4.6, 4.);
  post(hit, ray, vec3(TOP.x, 5.6, TOP.z), .78, .16, 5.);
  post(hit, ray, vec3(TOP.x, 5.76, TOP.z), .42, .75, 6.);
  ball(hit, ray, vec3(TOP.x, 6.5, TOP.z), .5, 5.);
  block(hit, ray, vec3(4.7, 1.75, -7.2), vec3(.75, .6, .6), 7.);
}

Surface look(float kind, vec3 p, float far, inout vec3 n) {
  if (kind == 1.) {
    n = normalize(mix(n, waves(p * .7, .2), 1. / (1. + far * .04)));
    return Surface(vec3(.01, .02, .04), vec3(0), 1.);
  }
  if (kind == 2.) {
    n = normalize(n + vec3(noise(p.xz * 3.) - .5, 0, noise(p.zx * 3. + 7.) - .5) * .8);
    return matt(vec3(.07, .08, .11) * (.6 + .8 * noise(p.xz * 5. + p.y * 3.)));
  }
  if (kind == 3.) return matt(dress(her(p), WATCHING, vec3(.62, .42, .08)));
  if (kind == 4.) return matt(fract(p.y * .45 + .2) < .5 ? vec3(.62, .6, .58) : vec3(.5, .03, .03));
  if (kind == 6.) return lit(vec3(6, 4.4, 2.2));
  if (kind == 7.) return lit(abs(p.x - 4.5) < .13 && abs(p.y - 1.85) < .16 && n.z > .5 ? vec3(2.4, 1.3, .5) : vec3(.012, .014, .022));
  return matt(vec3(.05, .02, .02));
}

/** Both beams in the damp air. */
vec3 air(Ray ray, float end) {
  float both = beam(ray, TOP, lightWay(), .05, end) + beam(ray, TOP, -lightWay(), .05, end);
  return vec3(1, .84, .55) * both * .13;
}

vec3 sky(vec3 way) {
  vec3 night = mix(vec3(.08, .12, .2), vec3(.01, .017, .05), smoothstep(-.02, .45, way.y));
  vec2 p = way.xy / max(-way.z, .1) * 60.;
  float star = step(.975, hash(floor(p))) * smoothstep(.28, .1, length(fract(p) - .5)) * smoothstep(.06, .2, way.y);
  night += star * .7 * (.7 + .3 * sin(time * 3. + hash(floor(p)) * 40.)) * (way.z < 0. ? 1. : 0.);
  float bank = clouds(vec2(way.x * 3. + time * .01, way.y * 11.));
  return night + vec3(.05, .06, .09) * smoothstep(.45, .75, bank) * smoothstep(.4, .05, way.y);
}
