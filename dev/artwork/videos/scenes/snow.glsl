// The last train is gone and it snows. Nobody wants to go home.
#define SNOW 1.
#define GAIN .9
const float ZOOM = 2., HAZE = .03;
const int LAMPS = 3, SHADOWS = 1, BODIES = 2;

const Pose SHE = Pose(.4, .26, 0., 0., vec3(.12, 1.05, -.2), -.02), HE = Pose(.62, 0., 0., 0., vec3(-.1, 1.2, -.14), 0.);

vec3 her(vec3 p) {
  p -= vec3(-.17, 0, .12);
  p.xy = turn(p.xy, -.05 - .025 * smoothstep(1., 5., time));
  p.xz = turn(p.xz, -.3);
  return p / .95;
}

vec3 him(vec3 p) {
  p -= vec3(.2, 0, 0);
  p.xz = turn(p.xz, .28);
  return p / 1.06;
}

void aim(out vec3 eye, out vec3 target) {
  eye = vec3(-.5 + .07 * time, 1.35, 6.2 - .16 * time);
  target = vec3(.12, 1.62, 0);
}

Lamp lamp(int i) {
  if (i == 0) return Lamp(vec3(.95, 3.25, -.6), vec3(1, .66, .34) * 11.);
  if (i == 1) return Lamp(vec3(-2.2, 1.7, -5.2), vec3(1, .5, .2) * 9.);
  return Lamp(vec3(-5, 7, 5), vec3(.25, .4, .8) * 26.);
}

Body body(int i) { return Body(i == 0 ? vec3(-.18, .82, .12) : vec3(.2, .9, 0), vec3(.44, 1.08, .4)); }

vec2 build(int who, vec3 p) {
  if (who == 0) return vec2(person(her(p), SHE) * .95, 3);
  return vec2(person(him(p), HE) * 1.06, 4);
}

void place(inout Hit hit, Ray ray) {
  wall(hit, ray, vec3(0, 1, 0), 0., 1.);
  post(hit, ray, vec3(.95, 0, -.6), .045, 3.1, 5.);
  ball(hit, ray, lamp(0).at, .15, 6.);
  block(hit, ray, vec3(.95, 3.46, -.6), vec3(.24, .05, .24), 5.);
  block(hit, ray, vec3(-2.9, 1.4, -8), vec3(2.1, 1.4, 2), 8.);
  block(hit, ray, vec3(-2.9, 2.95, -7.6), vec3(2.5, .17, 2.6), 7.);
  block(hit, ray, vec3(1.9, .24, -2.2), vec3(.7, .04, .2), 5.);
  block(hit, ray, vec3(1.9, .31, -2.2), vec3(.7, .04, .2), 7.);
}

Surface look(float kind, vec3 p, float far, inout vec3 n) {
  if (kind == 1.) {
    vec2 e = vec2(.08, 0), q = p.xz * .9;
    float here = clouds(q);
    n = normalize(vec3(here - clouds(q + e), .2, here - clouds(q + e.yx)));
    return matt(vec3(.72, .77, .88));
  }
  if (kind == 3.) return matt(dress(her(p), SHE, vec3(.62, .05, .06)));
  if (kind == 4.) return matt(dress(him(p), HE, vec3(.07, .09, .15)));
  if (kind == 6.) return lit(vec3(8, 5.2, 2.6));
  if (kind == 7.) return matt(vec3(.75, .8, .9));
  if (kind == 8.) {
    vec2 q = vec2(abs(fract((p.x + 2.9) * .72) - .5), p.y - 1.55);
    float soft = .02 + .004 * far, pane = smoothstep(soft, -soft, max(q.x - .26, abs(q.y) - .5));
    float bars = smoothstep(.02, .05, min(q.x, abs(q.y)));
    return Surface(vec3(.2, .09, .06), vec3(2.4, 1.25, .45) * pane * bars * step(.5, n.z), 0.);
  }
  return matt(vec3(.05, .05, .07));
}

vec3 air(Ray ray, float end) { return vec3(0); }

vec3 sky(vec3 way) {
  vec3 night = mix(vec3(.1, .13, .24), vec3(.02, .03, .08), clamp(way.y * 1.8, 0., 1.));
  return mix(night, vec3(.05, .07, .13), hills(way, .2, 5.));
}
