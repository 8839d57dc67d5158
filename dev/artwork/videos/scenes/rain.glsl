// A lit street in the rain. She walks home under a red umbrella.
#define RAIN .8
#define GAIN 1.05
const float ZOOM = 1.9, HAZE = .032;
const int LAMPS = 4, SHADOWS = 1, BODIES = 1;

const Pose WALK = Pose(.42, .12, .3, 0., vec3(.07, 1.12, -.2), .04);

vec3 her() { return vec3(.05, 0, 1.2 - time * .75); }

Pose pose() {
  Pose pose = WALK;
  pose.phase = time * 5.2;
  return pose;
}

void aim(out vec3 eye, out vec3 target) {
  eye = vec3(-.25 + .05 * time, 1.15, 5.6 - time * .62);
  target = vec3(.05, 1.45, -3. - time * .6);
}

Lamp lamp(int i) {
  if (i == 0) return Lamp(vec3(-1.9, 3.7, -4.5), vec3(1, .6, .28) * 22.);
  if (i == 1) return Lamp(vec3(2.1, 3.7, -9.5), vec3(1, .6, .28) * 24.);
  if (i == 2) return Lamp(vec3(-1.9, 3.7, -15.5), vec3(1, .6, .28) * 30.);
  return Lamp(vec3(2.4, 2.3, -2.5), vec3(1, .08, .1) * (7. + sin(time * 9.) * sin(time * 23.)));
}

Body body(int i) { return Body(her() + vec3(.03, 1.2, 0), vec3(.8, 1.42, .8)); }

vec2 build(int who, vec3 p) {
  p -= her();
  vec2 scene = vec2(person(p, pose()), 3);
  vec3 shade = p - vec3(.06, 1.98, -.1);
  shade.xy = turn(shade.xy, .1 + .02 * sin(time * 5.2));
  add(scene, umbrella(shade, .62), 4.);
  return scene;
}

void place(inout Hit hit, Ray ray) {
  wall(hit, ray, vec3(0, 1, 0), 0., 1.);
  wall(hit, ray, vec3(1, 0, 0), -3.1, 2.);
  wall(hit, ray, vec3(-1, 0, 0), -3.1, 2.);
  for (int i = 0; i < 3; i++) {
    ball(hit, ray, lamp(i).at, .16, 5.);
    post(hit, ray, lamp(i).at * vec3(1.25, 0, 1), .05, 3.9, 6.);
  }
  block(hit, ray, vec3(3.05, 2.3, -2.5), vec3(.12, .75, .28), 7.);
}

Surface look(float kind, vec3 p, float far, inout vec3 n) {
  if (kind == 1.) {
    float wet = smoothstep(.35, .6, noise(p.xz * 1.3));
    n = normalize(mix(n, waves(p * .9, .26), (.2 + .2 * (1. - wet)) / (1. + far * .06)));
    return Surface(vec3(.05, .045, .055), vec3(0), .35 + .5 * wet);
  }
  if (kind == 2.) {
    vec2 pane = vec2(p.z * .8, p.y * .62), f = abs(fract(pane) - .5), cell = floor(pane);
    float soft = .0035 * far, isWindow = smoothstep(soft, -soft, max(f.x - .28, f.y - .34)) * step(1., p.y);
    float isLit = step(.55, hash(cell + sign(p.x) * 7.));
    vec3 lamp = mix(vec3(1.3, .7, .28), vec3(.5, .65, .9), step(.8, hash(cell + 4.)));
    return Surface(vec3(.13, .1, .1) * (1. - isWindow), isWindow * mix(vec3(.02, .03, .05), lamp * (.6 + .6 * hash(cell + 2.)), isLit), 0.);
  }
  if (kind == 3.) return matt(dress(p - her(), pose(), vec3(.1, .1, .16)));
  if (kind == 4.) return Surface(vec3(.75, .03, .04), vec3(.05, 0, 0), .1);
  if (kind == 5.) return lit(vec3(9, 5.5, 2.4));
  if (kind == 6.) return matt(vec3(.03));
  return lit(vec3(4, .4, .35));
}

vec3 air(Ray ray, float end) { return vec3(0); }
vec3 sky(vec3 way) { return mix(vec3(.1, .07, .1), vec3(.015, .025, .06), clamp(way.y * 2., 0., 1.)); }
