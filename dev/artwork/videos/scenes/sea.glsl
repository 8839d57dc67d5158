// The end of the pier, the end of the summer.
#define GAIN .85
const float ZOOM = 2.5, HAZE = 0.;
const int LAMPS = 1, SHADOWS = 1, BODIES = 2;

float walked() { return time * .42; }

Pose strolling(float hem, float hair, float ahead, vec3 hand) { return Pose(hem, hair, .2, time * 3.1 + ahead, hand, .02); }
Pose she() { return strolling(.3, .34, 0., vec3(.2, .86, -.05)); }
Pose he() { return strolling(.8, 0., .5, vec3(.25, .84, -.03)); }

vec3 her(vec3 p) { return (p - vec3(-.24, .3, 1.2 - walked())) / .94; }
vec3 him(vec3 p) { return (p - vec3(.25, .3, 1.2 - walked())) / 1.07; }

void aim(out vec3 eye, out vec3 target) {
  eye = vec3(.62 - .05 * time, 1.55, 8.4 - .5 * time);
  target = vec3(.06, 1.52, -3. - .3 * time);
}

Lamp lamp(int i) { return Lamp(vec3(-2, 6, -40), vec3(1, .4, .16) * 900.); }

Body body(int i) { return Body(vec3(i == 0 ? -.24 : .25, i == 0 ? 1.1 : 1.2, 1.2 - walked()), vec3(.42, i == 0 ? 1. : 1.08, .5)); }

vec2 build(int who, vec3 p) {
  if (who == 0) return vec2(person(her(p), she()) * .94, 3);
  return vec2(person(him(p), he()) * 1.07, 4);
}

void place(inout Hit hit, Ray ray) {
  wall(hit, ray, vec3(0, 1, 0), -.25, 1.);
  block(hit, ray, vec3(0, .24, 2.), vec3(.95, .06, 8), 2.);
  for (int i = 0; i < 8; i++) {
    vec3 at = vec3(i % 2 == 0 ? -.97 : .97, -.4, 4.6 - 2.4 * float(i / 2));
    post(hit, ray, at, .065, 1.2, 5.);
  }
}

Surface look(float kind, vec3 p, float far, inout vec3 n) {
  if (kind == 1.) {
    n = normalize(mix(n, waves(p * .6, .15), 1. / (1. + far * .07)));
    return Surface(vec3(.02, .015, .03), vec3(0), 1.);
  }
  if (kind == 2.) return Surface(vec3(.12, .07, .055) * (.45 + .55 * step(.08, fract(p.z * 4.))), vec3(0), 0.);
  if (kind == 3.) return matt(dress(her(p), she(), vec3(.45, .03, .04)));
  if (kind == 4.) return matt(dress(him(p), he(), vec3(.06, .06, .1)));
  return matt(vec3(.05, .035, .035));
}

vec3 air(Ray ray, float end) { return vec3(0); }

vec3 sky(vec3 way) {
  vec2 p = way.xy / max(-way.z, .05);
  vec3 dusk = mix(vec3(1.5, .42, .12), vec3(.28, .1, .2), smoothstep(.0, .3, p.y));
  dusk = mix(dusk, vec3(.06, .05, .16), smoothstep(.25, .8, p.y));
  float bands = clouds(p * vec2(3, 17) + 2. + time * .012);
  dusk *= mix(1., .45, smoothstep(.45, .62, bands) * smoothstep(.02, .12, p.y));
  float sun = length(p - vec2(-.02, .075));
  dusk += vec3(7, 3.2, 1) * smoothstep(.105, .101, sun) + vec3(1.2, .4, .1) * exp(-sun * 9.);
  return way.z > 0. ? vec3(.05, .045, .1) : dusk;
}
